/**
 * Field and parameter names whose values must not be logged. The tables hold normalised names (lower case,
 * letters and digits only), so "X-User-Id", "x_user_id" and "xUserId" all match the same entry.
 */

const CREDENTIAL_PARAMETER_NAMES = new Set([
  "appauthcode",
  "authcode",
  "authorization",
  "authorizationcode",
  "code",
  "codeverifier",
  "credential",
  "credentials",
  "handoffcode",
  "idtokenhint",
  "jwt",
  "nonce",
  "oauthcode",
  "otp",
  "passcode",
  "passwordconfirmation",
  "refreshdeliveryverifier",
  "relaystate",
  "samlresponse",
  "secretkey",
  "session",
  "sessionid",
  "sessionkey",
  "sessionstate",
  "sig",
  "signature",
  "state",
]);

const CREDENTIAL_NAME_SUFFIX =
  /(?:token|secret|password|passwd|credential|apikey|accesskey|privatekey|sessionid|signature)$/;

/** Personal data rather than credentials: kept in stored URLs, redacted in logged ones. */
const TELEMETRY_ONLY_PARAMETER_NAMES = new Set(["email", "t", "user", "userhash"]);

const SENSITIVE_OBJECT_FIELD_NAMES = new Set([
  "accountemail",
  "accountuserhash",
  "appauthcode",
  "authcode",
  "authorizationcode",
  "codeverifier",
  "email",
  "handoffcode",
  "jwt",
  "nonce",
  "oauthcode",
  "oauthstate",
  "otp",
  "passcode",
  "refreshdeliveryverifier",
  "samlresponse",
  "sig",
  "signature",
  "user",
  "userhash",
  "userid",
  "username",
  "xuser",
  "xuserid",
]);

const SENSITIVE_OBJECT_FIELD_PATTERN =
  /accesskey|apikey|authorization|cookie|credential|password|passwd|privatekey|secret|session|signature|token|(?:email|userhash|userid|username)$/;

export function normalizeFieldName(name: string): string {
  return name.toLowerCase().replace(/[^a-z0-9]+/g, "");
}

const MAX_CACHED_NAMES = 2000;
const MAX_CACHED_NAME_LENGTH = 64;

/** Caches the result per name, because log lines repeat the same few names. */
function memoizeNameTest(isWanted: (normalizedName: string) => boolean): (name: string) => boolean {
  const answers = new Map<string, boolean>();
  return (name) => {
    const cached = answers.get(name);
    if (cached !== undefined) return cached;
    const answer = isWanted(normalizeFieldName(name));
    if (name.length > MAX_CACHED_NAME_LENGTH) return answer;
    if (answers.size >= MAX_CACHED_NAMES) answers.clear();
    answers.set(name, answer);
    return answer;
  };
}

function isCredentialLikeNormalizedName(normalizedName: string): boolean {
  return CREDENTIAL_PARAMETER_NAMES.has(normalizedName) || CREDENTIAL_NAME_SUFFIX.test(normalizedName);
}

export const isCredentialUrlParameterName = memoizeNameTest(isCredentialLikeNormalizedName);

export const isSensitiveUrlParameterName = memoizeNameTest(
  (name) => isCredentialLikeNormalizedName(name) || TELEMETRY_ONLY_PARAMETER_NAMES.has(name),
);

export const isSensitiveObjectFieldName = memoizeNameTest(
  (name) => SENSITIVE_OBJECT_FIELD_NAMES.has(name) || SENSITIVE_OBJECT_FIELD_PATTERN.test(name),
);
