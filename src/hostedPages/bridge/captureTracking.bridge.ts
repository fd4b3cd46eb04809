type DisplayState = "active" | "tracked-stop" | "capture-failed";
type UserMediaState = "active" | "inactive" | "inactive-source-ended";
type UserMediaKind = "audio" | "video";

export interface CaptureReporter {
  reportState(token: string, state: DisplayState): void;
  reportUserMediaState(token: string, state: UserMediaState, mediaType: UserMediaKind): void;
}

/** The live tracks of the screen, of microphones or of cameras. */
interface Group {
  readonly name: "display" | UserMediaKind;
  tracks: number;
  pendingRequests: number;
  /** A device has disappeared while in use, which is not reported yet. */
  hasLostSource: boolean;
  idleCheck: ReturnType<typeof setTimeout> | undefined;
}

/**
 * Wraps the capture APIs in order to count live tracks. Electron runs this function's source text in the main
 * world, so it can use nothing else of this file.
 *
 * The page may later replace any global or prototype method, so everything is saved up front. For the same
 * reason there is no `for...of` and no array method or spread, which all go through prototypes. A page can still copy
 * a track with the methods of an empty frame. No code in the page can prevent that, and the copy is not tracked.
 */
export function trackCapturesInMainWorld(
  observerName: string,
  controlName: string,
  reportToken: string,
): boolean | "not-applicable" {
  if (controlName in window) return true;
  const devices: MediaDevices | undefined = navigator.mediaDevices;
  if (typeof devices?.getDisplayMedia !== "function" || typeof devices.getUserMedia !== "function") {
    return "not-applicable";
  }

  const { apply, defineProperty, getOwnPropertyDescriptor, getPrototypeOf } = Reflect;
  const { Event, DOMException, Map: TrackMap, Promise: OwnPromise, setTimeout, clearTimeout } = window;
  const { addEventListener, removeEventListener, dispatchEvent } = EventTarget.prototype;
  const { get, set, delete: remove, forEach } = TrackMap.prototype;
  const { stop: stopTrack, clone: cloneTrack } = MediaStreamTrack.prototype;
  const { clone: cloneStream, getTracks, getVideoTracks } = MediaStream.prototype;
  const { getDisplayMedia, getUserMedia } = devices;

  const findGetter = (owner: object | null, name: string): (() => unknown) | undefined =>
    owner
      ? (getOwnPropertyDescriptor(owner, name)?.get ?? findGetter(getPrototypeOf(owner), name))
      : undefined;
  const readKind = findGetter(MediaStreamTrack.prototype, "kind");
  const readReadyState = findGetter(MediaStreamTrack.prototype, "readyState");
  const readErrorName = findGetter(DOMException.prototype, "name");
  const readErrorMessage = findGetter(DOMException.prototype, "message");
  if (!readKind || !readReadyState || !readErrorName || !readErrorMessage) return false;

  const createGroup = (name: Group["name"]): Group => ({
    name,
    tracks: 0,
    pendingRequests: 0,
    hasLostSource: false,
    idleCheck: undefined,
  });
  const display = createGroup("display");
  const audio = createGroup("audio");
  const video = createGroup("video");
  const tracked = new TrackMap<MediaStreamTrack, { group: Group; onEnded: EventListener }>();
  let stopCount = 0;

  const reporter = () => (window as unknown as Partial<Record<string, CaptureReporter>>)[observerName];
  const entryOf = (track: MediaStreamTrack): ReturnType<typeof tracked.get> => apply(get, tracked, [track]);
  const hasEnded = (track: MediaStreamTrack) => apply(readReadyState, track, []) === "ended";
  const tracksOf = (stream: MediaStream): MediaStreamTrack[] => apply(getTracks, stream, []);

  function deviceGroupOf(track: MediaStreamTrack): Group | undefined {
    const kind = apply(readKind!, track, []);
    if (kind === "audio") return audio;
    return kind === "video" ? video : undefined;
  }

  function each<Item>(items: readonly Item[], visit: (item: Item, index: number) => void): void {
    for (let index = 0; index < items.length; index += 1) visit(items[index]!, index);
  }

  function cancelIdleCheck(group: Group): void {
    apply(clearTimeout, window, [group.idleCheck]);
  }

  /** Reports in a later task, so that swapping one track for another is not reported at all. */
  function scheduleIdleCheck(group: Group): void {
    cancelIdleCheck(group);
    const check = () => {
      // If a page asks for another device at once and there is none, the loss is reported after that request.
      if (group.tracks === 0 && group.pendingRequests > 0) return;
      const state = group.hasLostSource ? "inactive-source-ended" : "inactive";
      group.hasLostSource = false;
      if (group.tracks > 0) return;
      if (group.name === "display") reporter()?.reportState(reportToken, "tracked-stop");
      else reporter()?.reportUserMediaState(reportToken, state, group.name);
    };
    group.idleCheck = apply(setTimeout, window, [check, 0]);
  }

  function startTracking(track: MediaStreamTrack, group: Group | undefined): void {
    if (!group || entryOf(track) || hasEnded(track)) return;
    const onEnded = (event: Event) => {
      const readIsTrusted = getOwnPropertyDescriptor(event, "isTrusted")?.get;
      if (!readIsTrusted || apply(readIsTrusted, event, []) !== true || !untrackIfEnded(track)) return;
      group.hasLostSource = true;
      scheduleIdleCheck(group);
    };
    cancelIdleCheck(group);
    group.hasLostSource = false;
    apply(set, tracked, [track, { group, onEnded }]);
    group.tracks += 1;
    apply(addEventListener, track, ["ended", onEnded]);
    // Own properties keep working if the page restores the prototype's methods, say from another frame.
    defineProperty(track, "stop", { value: stop });
    defineProperty(track, "clone", { value: clone });
    if (group.tracks === 1 && group.name !== "display") {
      reporter()?.reportUserMediaState(reportToken, "active", group.name);
    }
  }

  /** Returns the group that the track has left, if any. */
  function untrackIfEnded(track: MediaStreamTrack): Group | undefined {
    const entry = entryOf(track);
    if (!entry || !hasEnded(track)) return undefined;
    apply(remove, tracked, [track]);
    apply(removeEventListener, track, ["ended", entry.onEnded]);
    entry.group.tracks -= 1;
    return entry.group;
  }

  function stop(this: MediaStreamTrack): void {
    apply(stopTrack, this, []);
    const group = untrackIfEnded(this);
    if (group) scheduleIdleCheck(group);
  }

  function clone(this: MediaStreamTrack): MediaStreamTrack {
    const copy: MediaStreamTrack = apply(cloneTrack, this, []);
    startTracking(copy, entryOf(this)?.group);
    return copy;
  }

  /** Matches the clone's tracks to the originals by position, or by kind if the positions do not line up. */
  function cloneTrackedStream(this: MediaStream): MediaStream {
    const copy: MediaStream = apply(cloneStream, this, []);
    const originals = tracksOf(this);
    const copies = tracksOf(copy);
    const found = { display: false, audio: false, video: false };
    let isAligned = originals.length === copies.length;
    each(originals, (original, index) => {
      const group = entryOf(original)?.group;
      if (!group) return;
      found[group.name] = true;
      const twin = copies[index];
      if (twin && deviceGroupOf(twin) === deviceGroupOf(original)) startTracking(twin, group);
      else isAligned = false;
    });
    if (isAligned) return copy;
    each(copies, (track) => {
      const group = found.display ? display : deviceGroupOf(track);
      if (group && found[group.name]) startTracking(track, group);
    });
    return copy;
  }

  /** True if a source that was granted did not start. False if the request was refused. */
  function isStartFailure(error: unknown): boolean {
    try {
      if (apply(readErrorName!, error, []) === "NotReadableError") return true;
      // This timeout is an "AbortError", as are failures before anything was granted, so compare the message.
      return apply(readErrorMessage!, error, []) === "Timeout starting video source";
    } catch {
      // The getter throws for anything but a `DOMException`.
      return false;
    }
  }

  /**
   * Because of its own `constructor`, `await` uses the promise directly. It would otherwise call `then`, which the page
   * may have replaced in order to receive the stream before it is tracked.
   */
  function capture<Options>(request: (options?: Options) => Promise<MediaStream>, options?: Options) {
    const stream: Promise<MediaStream> = apply(request, devices, [options]);
    defineProperty(stream, "constructor", { value: OwnPromise });
    return stream;
  }

  async function getTrackedDisplayMedia(options?: DisplayMediaStreamOptions): Promise<MediaStream> {
    const stopCountAtRequest = stopCount;
    let stream: MediaStream;
    try {
      stream = await capture(getDisplayMedia, options);
    } catch (error) {
      if (isStartFailure(error)) reporter()?.reportState(reportToken, "capture-failed");
      throw error;
    }
    if (apply(getVideoTracks, stream, []).length === 0) return stream;
    let hasLiveVideo = false;
    each(tracksOf(stream), (track) => {
      startTracking(track, display);
      if (entryOf(track) && deviceGroupOf(track) === video) hasLiveVideo = true;
    });
    if (hasLiveVideo) reporter()?.reportState(reportToken, "active");
    if (stopCount === stopCountAtRequest) return stream;
    each(tracksOf(stream), (track) => apply(stop, track, []));
    throw new DOMException("Screen capture was stopped", "AbortError");
  }

  const namesScreen = (wish: unknown) =>
    (wish as { mandatory?: { chromeMediaSource?: unknown } } | undefined)?.mandatory?.chromeMediaSource !==
    undefined;

  async function getTrackedUserMedia(constraints?: MediaStreamConstraints): Promise<MediaStream> {
    const ifRequested = (group: Group, wish: unknown) =>
      wish === undefined || wish === false ? null : group;
    // Electron would hand over the screen without showing the picker.
    if (namesScreen(constraints?.video) || namesScreen(constraints?.audio)) {
      throw new DOMException("Permission denied", "NotAllowedError");
    }
    const requested = [ifRequested(audio, constraints?.audio), ifRequested(video, constraints?.video)];
    each(requested, (group) => {
      if (!group) return;
      group.pendingRequests += 1;
      cancelIdleCheck(group);
    });
    try {
      const stream = await capture(getUserMedia, constraints);
      each(tracksOf(stream), (track) => startTracking(track, deviceGroupOf(track)));
      return stream;
    } finally {
      // After a failure, "inactive" withdraws the grant that the main process may just have given.
      each(requested, (group) => {
        if (!group) return;
        group.pendingRequests -= 1;
        if (group.pendingRequests === 0) scheduleIdleCheck(group);
      });
    }
  }

  // An arrow function, because this code runs in sloppy mode, where a page's 'ended' listener could read the
  // token from an ordinary function's `arguments` property.
  const stopDisplayTracks = (token: string): boolean => {
    if (token !== reportToken) return false;
    stopCount += 1;
    cancelIdleCheck(display);
    const tracks: MediaStreamTrack[] = [];
    const collect = ({ group }: { group: Group }, track: MediaStreamTrack) => {
      if (group === display) tracks[tracks.length] = track;
    };
    apply(forEach, tracked, [collect]);
    each(tracks, (track) => {
      try {
        apply(stopTrack, track, []);
        // `stop()` emits no 'ended', but the page has to learn that its capture is over.
        if (hasEnded(track)) apply(dispatchEvent, track, [new Event("ended")]);
      } catch {
        // The track stays counted, so the main process sees that the capture goes on.
      }
    });
    each(tracks, untrackIfEnded);
    if (tracks.length === 0 || display.tracks > 0) return false;
    // The page's 'ended' listener may have called `stop()`, which schedules the same report.
    cancelIdleCheck(display);
    reporter()?.reportState(reportToken, "tracked-stop");
    return true;
  };

  const replace = (owner: object, name: string, value: unknown) =>
    defineProperty(owner, name, { value, writable: true, configurable: true, enumerable: true });
  return (
    replace(devices, "getDisplayMedia", getTrackedDisplayMedia) &&
    replace(devices, "getUserMedia", getTrackedUserMedia) &&
    replace(MediaStreamTrack.prototype, "stop", stop) &&
    replace(MediaStreamTrack.prototype, "clone", clone) &&
    replace(MediaStream.prototype, "clone", cloneTrackedStream) &&
    defineProperty(window, controlName, { value: stopDisplayTracks })
  );
}
