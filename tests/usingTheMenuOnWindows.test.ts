import { WORKSPACE_SERVERS } from "../service/workspaces.ts";
import { testMenuItems } from "./support/menuItems.ts";
import { startSignedIn } from "./support/signedIn.ts";

testMenuItems(await startSignedIn({ platform: "win32" }, WORKSPACE_SERVERS.slice(0, 2)), "win32");
