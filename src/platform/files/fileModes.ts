/**
 * Lets the owner read and write, and gives others no access.
 */
export const USER_ONLY_FILE_MODE = 0o600;
