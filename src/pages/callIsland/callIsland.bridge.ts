/*
 * Gives the island's page its API: calls become reports to the main process, and messages from
 * there become callbacks.
 */
import { contextBridge } from "electron";
import {
  type CallIslandApi,
  type CallIslandState,
  ISLAND_HIDE_CHANNEL,
  ISLAND_STATE_CHANNEL,
} from "../../calls/island/islandProtocol.shared.ts";
import { sendReport, subscribeToMain } from "../../ipc/mainMessages.bridge.ts";

const COMMANDS = ["toggle-mic", "toggle-camera", "leave", "open"];

const callIsland: CallIslandApi = {
  ready: () => sendReport("call-island/ready"),
  onState: (listener) => subscribeToMain(ISLAND_STATE_CHANNEL, (state) => listener(state as CallIslandState)),
  onHide: (listener) => subscribeToMain(ISLAND_HIDE_CHANNEL, () => listener()),
  setHovered: (isHovered) => sendReport("call-island/hover", isHovered === true),
  command(command) {
    // Types do not hold at run time, so a command outside the list is dropped without a report.
    if (COMMANDS.includes(command)) sendReport("call-island/command", command);
  },
};

contextBridge.exposeInMainWorld("callIsland", callIsland);
