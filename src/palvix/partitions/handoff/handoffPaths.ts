export const WORKSPACE_HANDOFF_MINT_PATH = "/api/v1/auth/workspace-handoff-token";
export const ROOT_HANDOFF_MINT_PATH = "/api/v1/auth/root-handoff-token";
/** Redeems the codes of both kinds of handoff. */
export const WORKSPACE_HANDOFF_EXCHANGE_PATH = "/api/v1/auth/workspace-handoff-token/exchange";
