/*
 * Runs the shared account fault test for linked accounts, with seed 4.
 */
import { testAccountsUnderFaults } from "./support/accounts/accountFaults.ts";

await testAccountsUnderFaults({ seed: 4, isLinked: true });
