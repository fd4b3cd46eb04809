/*
 * Checks which launch intent a toast click leaves behind while an update installation is claimed:
 * no reopening for a download, and a reopening for a workspace, with the target URL as an argument
 * if the toast has one.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  clearPendingLaunchIntent,
  consumePendingUpdateLaunchIntent,
} from "../lifecycle/pendingLaunchIntent.ts";
import { claimTerminalAction, releaseTerminalAction } from "../lifecycle/terminalAction.ts";
import { useNewProfile } from "../testing/testLaunch.ts";
import { handleToastActivation } from "./earlierNotifications.ts";
import {
  currentToastRunId,
  encodeDownloadLaunchArguments,
  encodeToastLaunchArguments,
} from "./presentation/toastLaunchArguments.ts";

test("a click on a toast during shutdown is saved for the next start", (t) => {
  useNewProfile(t);
  claimTerminalAction("update-install");
  // The claim and the intent outlive the test body, so both are reset here.
  t.after(() => {
    releaseTerminalAction("update-install");
    clearPendingLaunchIntent();
  });
  const click = (launch = "") => {
    handleToastActivation({ type: "click", arguments: launch });
    return consumePendingUpdateLaunchIntent();
  };
  const target = { runId: currentToastRunId, serverReference: "palvix:workspace-user:7" };
  const targetUrl = "https://here.example/boards/3";

  assert.equal(click(encodeDownloadLaunchArguments("/report.csv")).reopen, false);
  const reopened = { args: [], authenticationInterrupted: false, reopen: true };
  assert.deepEqual(click(encodeToastLaunchArguments(target)), reopened);
  // The URL is the sole difference from the case above, where `args` stays empty.
  assert.deepEqual(click(encodeToastLaunchArguments({ ...target, targetUrl })), {
    ...reopened,
    args: [targetUrl],
  });
});
