import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { screen } from "electron";
import { MS_PER_MINUTE } from "../../../lang/time.shared.ts";
import { isRecord, tryParseJson } from "../../../lang/values.shared.ts";
import { createLogger, errorLogFields } from "../../../logging/logger.shared.ts";
import type { MicCheckHelper } from "./micCheck.ts";

const logger = createLogger("external-meeting");

const SYSTEM_PROFILER = "/usr/sbin/system_profiler";
const SYSTEM_PROFILER_LIMITS = { timeout: 3000, maxBuffer: 2_000_000 };
const ANSWER_TTL_MS = 2 * MS_PER_MINUTE;

const TRANSPORTS: readonly unknown[] = ["bluetooth", "builtin", "other", "unknown"];

/** The default microphone's connection, and the Mac's own microphone if it has one. */
interface DefaultInputTransport {
  readonly isBluetooth: boolean;
  readonly builtInInputName: string | null;
}

/**
 * Returns a function that finds the Mac's own microphone if the default one is a Bluetooth headset. A headset
 * sounds much worse while its microphone is in use.
 */
export function createBuiltInMicrophoneChoice(helper: MicCheckHelper) {
  let answer: { readonly name: string | null; readonly expiresAt: number } | undefined;
  let lookUp: Promise<string | null> | undefined;

  async function readBuiltInMicrophone(): Promise<string | null> {
    const transport = (await readDefaultInputTransport(helper)) ?? (await readAudioDevices());
    if (!transport?.isBluetooth) return null;
    const { builtInInputName } = transport;
    if (builtInInputName) {
      logger.debug(`The default microphone is a Bluetooth device; using ${builtInInputName} instead`);
    }
    return builtInInputName;
  }

  /** Resolves to null if the default microphone is fine, or there is no other. Never rejects. */
  return async function getBuiltInMicrophoneInsteadOfBluetooth(): Promise<string | null> {
    if (process.platform !== "darwin" || !screen.getAllDisplays().some(({ internal }) => internal))
      return null;
    if (answer && Date.now() < answer.expiresAt) return answer.name;
    lookUp ??= readBuiltInMicrophone().finally(() => {
      lookUp = undefined;
    });
    const name = await lookUp;
    answer = { name, expiresAt: Date.now() + ANSWER_TTL_MS };
    return name;
  };
}

async function readDefaultInputTransport(helper: MicCheckHelper): Promise<DefaultInputTransport | undefined> {
  try {
    const answer = tryParseJson(await helper.run(["--default-input-transport"]));
    if (isRecord(answer) && answer.status === "ok" && TRANSPORTS.includes(answer.defaultInputTransport)) {
      const { defaultInputTransport, builtInInputName } = answer;
      return {
        isBluetooth: defaultInputTransport === "bluetooth",
        builtInInputName: (typeof builtInInputName === "string" && builtInInputName) || null,
      };
    }
  } catch (error) {
    logger.debug("Could not read the default input transport", errorLogFields(error));
  }
  return undefined;
}

async function readAudioDevices(): Promise<DefaultInputTransport | undefined> {
  try {
    const args = ["SPAudioDataType", "-json"];
    const { stdout } = await promisify(execFile)(SYSTEM_PROFILER, args, SYSTEM_PROFILER_LIMITS);
    return parseAudioDevices(stdout);
  } catch (error) {
    logger.error("Could not read the audio devices", errorLogFields(error));
    return undefined;
  }
}

/** Parses the audio devices as system_profiler prints them. Throws if they are not JSON. */
export function parseAudioDevices(text: string): DefaultInputTransport {
  const { SPAudioDataType: groups } = JSON.parse(text) ?? {};
  const inputs = (Array.isArray(groups) ? groups : [])
    .flatMap((group: unknown) => (isRecord(group) && Array.isArray(group._items) ? group._items : []))
    .filter(isRecord)
    .filter(({ _name, coreaudio_device_input: input }) => typeof _name === "string" && Number(input) > 0);
  const isConnectedBy = (device: Record<string, unknown> | undefined, transport: string) =>
    String(device?.coreaudio_device_transport).toLowerCase().includes(transport);
  const defaultInput = inputs.find((device) => device.coreaudio_default_audio_input_device === "spaudio_yes");
  const builtIn = inputs.find((device) => isConnectedBy(device, "builtin"));
  return {
    isBluetooth: isConnectedBy(defaultInput, "bluetooth"),
    builtInInputName: builtIn ? String(builtIn._name) : null,
  };
}
