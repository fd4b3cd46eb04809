import { testAccountsUnderFaults } from "./support/accountFaults.ts";

await testAccountsUnderFaults({ seed: 4, isLinked: true });
