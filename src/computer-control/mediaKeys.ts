/*
 * Turns a media control into one command line for the current platform and runs it as a child
 * process. `pressMediaKey` gets the program and its arguments from `getMediaKeyCommand`: macOS and
 * Windows send a key code through a script, while other platforms call playerctl or pactl. Nothing
 * is kept between calls.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { getErrorCode } from "../lang/values.shared.ts";
import { getWindowsSystemToolPath } from "../platform/windowsSystem.ts";
import type { CommandOf } from "./controlCommands.ts";

type MediaControl = CommandOf<"media_control">["control"];
type CommandLine = readonly [program: string, ...args: string[]];

const MEDIA_KEY_TIMEOUT_MS = 10_000;

/** The NX_KEYTYPE codes. */
const MAC_MEDIA_KEYS = { volume_up: 0, volume_down: 1, mute: 7, play_pause: 16, next: 17, previous: 18 };

/** The virtual-key codes. */
const WINDOWS_MEDIA_KEYS = {
  mute: 173,
  volume_down: 174,
  volume_up: 175,
  next: 176,
  previous: 177,
  play_pause: 179,
};

/**
 * The `Record` type makes a control without a command here a compile error.
 */
const LINUX_MEDIA_COMMANDS: Readonly<Record<MediaControl, CommandLine>> = {
  play_pause: ["playerctl", "play-pause"],
  next: ["playerctl", "next"],
  previous: ["playerctl", "previous"],
  volume_up: ["pactl", "set-sink-volume", "@DEFAULT_SINK@", "+5%"],
  volume_down: ["pactl", "set-sink-volume", "@DEFAULT_SINK@", "-5%"],
  mute: ["pactl", "set-sink-mute", "@DEFAULT_SINK@", "toggle"],
};

/** Posts a system-defined event (type 14, subtype 8) to the HID event tap: key down (0xa), then up (0xb). */
const buildMacScript = (key: number) => `ObjC.import("Cocoa");
for (const state of [0xa, 0xb]) {
  const event = $.NSEvent.otherEventWithTypeLocationModifierFlagsTimestampWindowNumberContextSubtypeData1Data2(
    14, $.NSMakePoint(0, 0), state << 8, 0, 0, $(), 8, (${key} << 16) | (state << 8), -1);
  $.CGEventPost(0, event.CGEvent);
}`;

function getMediaKeyCommand(control: MediaControl): CommandLine {
  if (process.platform === "darwin") {
    // For `next` the code is 17, so the key-down data in the script is (17 << 16) | (0xa << 8) =
    // 0x110A00.
    return ["/usr/bin/osascript", "-l", "JavaScript", "-e", buildMacScript(MAC_MEDIA_KEYS[control])];
  }
  if (process.platform !== "win32") return LINUX_MEDIA_COMMANDS[control];
  const script = `(New-Object -ComObject WScript.Shell).SendKeys([char]${WINDOWS_MEDIA_KEYS[control]})`;
  return [getWindowsSystemToolPath("powershell.exe"), "-NoProfile", "-NonInteractive", "-Command", script];
}

export async function pressMediaKey(control: MediaControl): Promise<void> {
  const [program, ...args] = getMediaKeyCommand(control);
  try {
    await promisify(execFile)(program, args, { timeout: MEDIA_KEY_TIMEOUT_MS, windowsHide: true });
  } catch (error) {
    // ENOENT means that the program was not found. Other failures are rethrown unchanged.
    if (process.platform !== "linux" || getErrorCode(error) !== "ENOENT") throw error;
    throw new Error(`Media control needs ${program} on this Linux system.`);
  }
}
