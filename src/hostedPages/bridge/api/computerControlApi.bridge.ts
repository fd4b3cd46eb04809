import { computerControl } from "../../../i18n/en/computerControl.shared.ts";
import type { ComputerControlCommand } from "../../../ipc/contracts/computerControlContracts.shared.ts";
import { subscribeToMain } from "../../../ipc/mainMessages.bridge.ts";
import { invokeValidated } from "../../../ipc/workspaceCalls.bridge.ts";
import type { Undo } from "../../../lang/undo.shared.ts";
import { isComputerControlPlatform } from "../../../platform/computerControlSupport.shared.ts";

const DEFAULT_STATUS = {
  platformSupported: false,
  enabled: false,
  armed: false,
  accessibilityTrusted: false,
  screenRecordingGranted: false,
};

const requests = {
  requestComputerControl: (command: ComputerControlCommand) =>
    invokeValidated("computer-control/execute", command),
  getComputerControlStatus: () => invokeValidated("computer-control/get-status"),
  requestComputerControlAccess: () => invokeValidated("computer-control/request-access"),
  stopComputerControl: () => invokeValidated("computer-control/stop"),
  turnOffComputerControl: () => invokeValidated("computer-control/turn-off"),
};

function createUnsupportedRequests(): typeof requests {
  const { unavailableMas, unavailablePlatform } = computerControl.accessError;
  const error = process.mas ? unavailableMas : unavailablePlatform;
  return {
    requestComputerControl: async () => ({ ok: false, error }),
    getComputerControlStatus: async () => DEFAULT_STATUS,
    requestComputerControlAccess: async () => ({ success: false, error, status: DEFAULT_STATUS }),
    stopComputerControl: async () => ({ success: true, status: DEFAULT_STATUS }),
    turnOffComputerControl: async () => ({ success: true, status: DEFAULT_STATUS }),
  };
}

export function createComputerControlMembers() {
  const isSupported = isComputerControlPlatform(process);
  const subscriptions = new Map<string, Undo>();
  let subscriptionCount = 0;
  return {
    supportsComputerControl: isSupported,
    ...(isSupported ? requests : createUnsupportedRequests()),
    subscribeComputerControlStatus(callback: (status: unknown) => void): string {
      subscriptionCount += 1;
      const id = `computer-control-${subscriptionCount}`;
      if (!isSupported) queueMicrotask(() => callback(DEFAULT_STATUS));
      else
        subscriptions.set(
          id,
          subscribeToMain("computer-control/status-changed", (status) => callback(status)),
        );
      return id;
    },
    unsubscribeComputerControlStatus(id: string): void {
      subscriptions.get(id)?.();
      subscriptions.delete(id);
    },
  };
}
