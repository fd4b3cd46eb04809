import { mkdirSync } from "node:fs";
import { app } from "electron";
import { DEVELOPMENT_ROOT } from "../src/palvixProtocol/serviceHostNames.shared.ts";
import { openDatabase } from "../src/state/database/database.ts";
import { writeRawRow } from "../src/state/database/rows.ts";
import {
  MAX_PERSISTED_STATE_BYTES,
  STATE_KEY,
  serializeStateEnvelope,
} from "../src/state/database/stateEnvelope.ts";
import { WORKSPACE_SERVERS } from "./workspaces.ts";

/*
 * Seeds a new development profile with the sample workspaces, as if the user had signed in:
 * node --import ./runtime/register.ts service/seedProfile.ts <folder>
 */
const [folder] = process.argv.slice(2);
if (folder === undefined) throw new Error("Missing argument: the profile folder");

mkdirSync(folder, { recursive: true, mode: 0o700 });
app.setPath("userData", folder);
const values = {
  servers: WORKSPACE_SERVERS,
  palvix: { rootDomain: DEVELOPMENT_ROOT },
  currentView: { url: WORKSPACE_SERVERS[0]?.url },
};
const row = serializeStateEnvelope({ values, needsStorageSanitization: false });
writeRawRow(openDatabase(), STATE_KEY, row, MAX_PERSISTED_STATE_BYTES);
