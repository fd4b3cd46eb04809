/*
 * Builds the avatar element for a speaker, tinted by a hue that is hashed from the name, so that a
 * name keeps its colour.
 */
import type { CallSpeaker } from "../../calls/island/islandProtocol.shared.ts";
import { getInitialsFromWords } from "../../lang/text.shared.ts";

/** Gives each name one of twelve hues, as the hosted application does. */
export function getHue(name: string): number {
  let hash = 2_166_136_261;
  // The index steps by UTF-16 units but codePointAt reads whole code points, so an emoji is mixed
  // in twice: as its code point, then as its low surrogate. Another step would change the hue of
  // such names.
  for (let index = 0; index < name.length; index += 1) {
    hash = Math.imul(hash ^ name.codePointAt(index)!, 16_777_619);
  }
  hash = Math.imul(hash ^ (hash >>> 16), 2_146_121_005);
  hash = Math.imul(hash ^ (hash >>> 15), 2_221_713_035);
  hash = (hash ^ (hash >>> 16)) >>> 0;
  // The hash is unsigned by now, so the remainder is 0 to 11 and the hue 15 to 345. A remainder of
  // 4 gives 135.
  return (hash % 12) * 30 + 15;
}

/** Shows the initials until the picture has loaded. */
export function createAvatar({ name, avatarUrl }: CallSpeaker): HTMLElement {
  const avatar = document.createElement("span");
  avatar.className = "avatar";
  avatar.style.setProperty("--hue", `${getHue(name)}`);
  avatar.textContent = getInitialsFromWords(name) || "?";
  avatar.role = "img";
  avatar.ariaLabel = name || avatar.textContent;
  if (!avatarUrl) return avatar;
  const picture = new Image();
  picture.alt = "";
  picture.addEventListener("load", () => avatar.replaceChildren(picture), { once: true });
  picture.src = avatarUrl;
  return avatar;
}
