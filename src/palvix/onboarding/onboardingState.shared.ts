export type WorkspaceOnboardingPage = "create-workspace" | "account-settings";

/** Sent to the root window's page on `PALVIX_WORKSPACE_ONBOARDING_STATE`. */
export type WorkspaceOnboardingState =
  | { readonly status: "loading" | "ready" }
  | { readonly status: "failed"; readonly reason: string }
  /** The flow has left the view. `subdomain` names the workspace that it went to, if any. */
  | { readonly status: "handed-over"; readonly subdomain: string | null };
