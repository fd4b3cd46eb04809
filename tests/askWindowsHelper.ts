import "../runtime/register.ts";

/*
 * Loaded into the application ahead of its own code (`node --import`): no feature asks the helper yet, so this does,
 * in the process and on the platform of the running application.
 */
const { app } = await import("electron");
const { runWindowsHelper } = await import("../src/app/nativeHelpers/windowsHelper.ts");
const { readWindowsNotificationState } = await import("../src/app/nativeHelpers/windowsNotificationState.ts");

app.whenReady().then(async () => {
  const state = await readWindowsNotificationState();
  const bad = await Promise.all(["refuse", "babble", "hang"].map((command) => runWindowsHelper([command])));
  console.log("The helper said", JSON.stringify({ state, bad: bad.filter(Boolean) }));
});
