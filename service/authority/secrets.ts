/*
 * Hashes text and draws random ids, both as base64url.
 */
import { createHash, randomBytes } from "node:crypto";

export const sha256 = (text: string) => createHash("sha256").update(text).digest("base64url");

/** Returns 43 random base64url characters. */
export const createSecret = () => randomBytes(32).toString("base64url");

export const SESSION_ID_LENGTH = 31;

/**
 * Each character carries 6 bits, so 31 keep 186.
 */
export const createSessionId = () => createSecret().slice(0, SESSION_ID_LENGTH);
