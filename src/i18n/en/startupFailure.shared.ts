export const startupFailure = {
  title: "Zorbel couldn’t start",
  detail: "Something went wrong while the window was being prepared. Your workspaces and settings are safe.",
  reload: "Try again",
} as const;
