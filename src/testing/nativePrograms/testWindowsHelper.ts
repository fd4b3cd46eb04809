import fs from "node:fs";
import path from "node:path";

/**
 * Writes a fake zorbel-helper.exe that logs its arguments. Some commands follow the helper's protocol; others
 * fail, flood stdout or hang.
 */
export function writeWindowsHelper(folder: string): { readCalls(): string[]; clearCalls(): void } {
  const asked = path.join(folder, "asked");
  const state = JSON.stringify({ status: "ok", focusAssist: "2", quns: "4", appToastsEnabled: false });
  // A shell script starts within the helper's time limit even on a busy machine.
  const helper = `#!/bin/sh
echo "$*" >> '${asked}'
case "$1" in
  notification-state) printf '%s' '${state}' ;;
  refuse) printf '%s' '{"status":"denied"}' ;;
  flood) exec yes ;;
  hang) exec sleep 1000 ;;
  mic-watch)
    printf rea
    sleep 0.05
    printf 'dy\\nchanged\\n'
    exec cat > /dev/null ;;
  *) exit 1 ;;
esac
`;
  fs.writeFileSync(path.join(folder, "zorbel-helper.exe"), helper, { mode: 0o755 });
  const clearCalls = () => fs.writeFileSync(asked, "");
  clearCalls();
  return { readCalls: () => fs.readFileSync(asked, "utf8").split("\n").filter(Boolean), clearCalls };
}
