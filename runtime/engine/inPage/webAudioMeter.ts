/** Chromium takes anything below -72 dB for silence. */
const SILENCE = 10 ** (-72 / 20);
const MEASURE_MS = 50;

/** Calls `onChange` when the page's Web Audio becomes audible or silent. Chromium has no event for it. */
export function watchWebAudio(onChange: (isAudible: boolean) => void): void {
  const { setInterval, clearInterval, AudioContext } = window;
  const { connect, disconnect } = AudioNode.prototype;
  const meters = new WeakMap<BaseAudioContext, AnalyserNode>();
  const audible = new Set<AnalyserNode>();

  function createMeter(context: BaseAudioContext): AnalyserNode {
    const meter = new AnalyserNode(context);
    Reflect.apply(connect, meter, [context.destination]);
    const samples = new Float32Array(meter.fftSize);
    const timer = setInterval(() => {
      meter.getFloatTimeDomainData(samples);
      const isRunning = context.state === "running";
      const isAudible = isRunning && samples.some((sample) => Math.abs(sample) > SILENCE);
      if (context.state === "closed") clearInterval(timer);
      if (isAudible === audible.has(meter)) return;
      if (isAudible) audible.add(meter);
      else audible.delete(meter);
      onChange(audible.size > 0);
    }, MEASURE_MS);
    meters.set(context, meter);
    return meter;
  }

  /** Returns the meter in front of the speakers if `target` is the speakers. */
  function divert<Target>(target: Target): Target | AnalyserNode {
    if (!(target instanceof AudioDestinationNode) || !(target.context instanceof AudioContext)) return target;
    return meters.get(target.context) ?? createMeter(target.context);
  }

  AudioNode.prototype.connect = function (this: AudioNode, target: AudioNode, ...rest: number[]) {
    Reflect.apply(connect, this, [divert(target), ...rest]);
    return target;
  } as typeof connect;
  AudioNode.prototype.disconnect = function (this: AudioNode, ...args: unknown[]) {
    Reflect.apply(disconnect, this, args.map(divert));
  } as typeof disconnect;
}
