import { test } from "node:test";
import { checkAccountsUnderFaults } from "./support/accountFaults.ts";

test("kills and faults leave each separate account signed in, or signed out and revoked", (t) =>
  checkAccountsUnderFaults(t, { seed: 3, isLinked: false }));
