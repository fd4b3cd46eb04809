import { contextBridge } from "electron";
import {
  CALL_ISLAND_HIDE_CHANNEL,
  CALL_ISLAND_STATE_CHANNEL,
  type CallIslandApi,
  type CallIslandState,
} from "../../calls/island/islandProtocol.shared.ts";
import { sendReport, subscribeToMain } from "../../ipc/mainMessages.bridge.ts";

const COMMANDS = ["toggle-mic", "toggle-camera", "leave", "open"];

const callIsland: CallIslandApi = {
  ready: () => sendReport("call-island/ready"),
  onState: (listener) =>
    subscribeToMain(CALL_ISLAND_STATE_CHANNEL, (state) => listener(state as CallIslandState)),
  onHide: (listener) => subscribeToMain(CALL_ISLAND_HIDE_CHANNEL, () => listener()),
  setHovered: (isHovered) => sendReport("call-island/hover", isHovered === true),
  command(command) {
    if (COMMANDS.includes(command)) sendReport("call-island/command", command);
  },
};

contextBridge.exposeInMainWorld("callIsland", callIsland);
