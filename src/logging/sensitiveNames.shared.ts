/**
 * Which names tell that their value must not be written down. All tables hold normalised names: lower
 * case, letters and digits only, so that "X-User-Id", "x_user_id" and "xUserId" are one name.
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

/** They name a person, not a credential: kept where URLs are stored, hidden where they are logged. */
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

const MAX_REMEMBERED_NAMES = 2000;
const MAX_REMEMBERED_NAME_LENGTH = 64;

/** Log lines use the same few names over and over: each answer is worked out once. */
function rememberingAnswers(isWanted: (normalizedName: string) => boolean): (name: string) => boolean {
  const answers = new Map<string, boolean>();
  return (name) => {
    const remembered = answers.get(name);
    if (remembered !== undefined) return remembered;
    const answer = isWanted(normalizeFieldName(name));
    if (name.length > MAX_REMEMBERED_NAME_LENGTH) return answer;
    if (answers.size >= MAX_REMEMBERED_NAMES) answers.clear();
    answers.set(name, answer);
    return answer;
  };
}

export function isCredentialLikeNormalizedName(normalizedName: string): boolean {
  return CREDENTIAL_PARAMETER_NAMES.has(normalizedName) || CREDENTIAL_NAME_SUFFIX.test(normalizedName);
}

export const isCredentialUrlParameterName = rememberingAnswers(isCredentialLikeNormalizedName);

export const isSensitiveUrlParameterName = rememberingAnswers(
  (name) => isCredentialLikeNormalizedName(name) || TELEMETRY_ONLY_PARAMETER_NAMES.has(name),
);

export const isSensitiveObjectFieldName = rememberingAnswers(
  (name) => SENSITIVE_OBJECT_FIELD_NAMES.has(name) || SENSITIVE_OBJECT_FIELD_PATTERN.test(name),
);
