/* Parses Windows security descriptors in SDDL (Security Descriptor Definition Language). */

export const LOCAL_SYSTEM_SID = "S-1-5-18";
export const ADMINISTRATORS_SID = "S-1-5-32-544";

/**
 * Other aliases, such as BU, stay as they are and therefore equal none of the SIDs they are
 * compared with.
 */
const SID_ALIASES = new Map([
  ["SY", LOCAL_SYSTEM_SID],
  ["BA", ADMINISTRATORS_SID],
]);

/**
 * The position of a code matters: WD is a right here, but in an entry's account field it means
 * Everyone.
 */
const RIGHTS = new Map(
  Object.entries({
    GA: 0x1000_0000,
    GX: 0x2000_0000,
    GW: 0x4000_0000,
    GR: 0x8000_0000,
    SD: 0x1_0000,
    RC: 0x2_0000,
    WD: 0x4_0000,
    WO: 0x8_0000,
    FA: 0x1f_01ff,
    FR: 0x12_0089,
    FW: 0x12_0116,
    FX: 0x12_00a0,
    CC: 0x1,
    DC: 0x2,
    LC: 0x4,
    SW: 0x8,
    RP: 0x10,
    WP: 0x20,
    DT: 0x40,
    LO: 0x80,
    CR: 0x100,
  }),
);

export interface AccessEntry {
  readonly allow: boolean;
  /** The entry applies only to children that inherit it, not to the object itself. */
  readonly inheritOnly: boolean;
  readonly sid: string;
  /**
   * An unsigned 32-bit access mask.
   */
  readonly rights: number;
}

export interface SecurityDescriptor {
  readonly owner: string | null;
  /** Null if the DACL is unreadable or absent. An absent DACL grants everyone full access. */
  readonly entries: readonly AccessEntry[] | null;
}

const ACCOUNT = String.raw`S-1-[\d-]+|[A-Z]{2}`;
/**
 * Each part is optional, but the whole text must match. Entries can't contain parentheses, so a
 * conditional entry or an unclosed one fails the entire descriptor, owner included.
 */
const DESCRIPTOR = new RegExp(
  String.raw`^(?:O:(?<owner>${ACCOUNT}))?(?:G:(?:${ACCOUNT}))?(?:D:(?<flags>[A-Z_]*)(?<list>(?:\([^()]*\))*))?(?:S:.*)?$`,
  "s",
);

/**
 * Doesn't throw on malformed text but returns null for both properties, so callers have to check
 * them.
 */
export function parseSddl(text: string): SecurityDescriptor {
  const { owner, flags, list } = DESCRIPTOR.exec(text.trim())?.groups ?? {};
  // "D:" without entries gives an empty list, which grants nobody access. That must stay distinct
  // from a missing DACL, which gives null.
  const hasList = list !== undefined && !flags?.includes("NO_ACCESS_CONTROL");
  return { owner: owner ? resolveAlias(owner) : null, entries: hasList ? parseEntries(list) : null };
}

function parseEntries(list: string): AccessEntry[] | null {
  const entries = [...list.matchAll(/\((.*?)\)/gs)].map(([, fields = ""]) => parseEntry(fields.split(";")));
  // Skipping an unreadable entry could hide a right that it grants, so one failure discards the
  // list.
  return entries.every((entry) => entry !== null) ? entries : null;
}

function parseEntry(fields: readonly string[]): AccessEntry | null {
  // The two skipped fields hold object GUIDs, so an entry limited to one object type is treated as
  // if it applied in general.
  const [type = "", flags = "", rightsText = "", , , account] = fields;
  const rights = parseSddlRights(rightsText);
  if (fields.length !== 6 || rights === null || !account) return null;
  // Types that end in "D", such as "D" and "OD", deny. Anything else counts as a grant, which is
  // the stricter reading for an unfamiliar type.
  return {
    allow: !type.endsWith("D"),
    // Compare whole two-letter codes: "CIOI" contains "IO" but doesn't have that flag.
    inheritOnly: splitIntoCodes(flags).includes("IO"),
    sid: resolveAlias(account),
    rights,
  };
}

function parseSddlRights(text: string): number | null {
  // Rights may also be written as a hexadecimal mask. Eight digits at most keep it within 32 bits.
  if (/^0x[\da-f]{1,8}$/i.test(text)) return Number(text);
  const rights = splitIntoCodes(text).map((code) => RIGHTS.get(code));
  // The check for an empty list is also needed because `reduce` without an initial value throws on
  // one.
  if (rights.length === 0 || !rights.every((right) => right !== undefined)) return null;
  // Bitwise OR yields a signed number, negative once GR sets the top bit. The shift by zero makes
  // it unsigned again.
  return rights.reduce((all, right) => (all | right) >>> 0);
}

function splitIntoCodes(row: string): string[] {
  // The optional second character keeps a leftover letter: "FAF" becomes "FA" and "F", and the
  // unknown "F" then invalidates the rights instead of vanishing.
  return row.match(/..?/gs) ?? [];
}

function resolveAlias(account: string): string {
  return SID_ALIASES.get(account) ?? account;
}
