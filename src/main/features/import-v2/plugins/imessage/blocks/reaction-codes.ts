const NAMES: Readonly<Record<number, string>> = {
  1000: "sticker",
  2000: "loved",
  2001: "liked",
  2002: "disliked",
  2003: "laughed",
  2004: "emphasized",
  2005: "questioned",
  2006: "emoji",
  2007: "sticker",
};

const FIRST_REMOVAL = 3000;
const END_OF_REMOVALS = 4000;
/** What takes a reaction back has the code of that reaction and this much more. */
const REMOVAL_OFFSET = 1000;

/** These reactions say in another column which emoji they are. */
export const EMOJI_CODES: readonly number[] = [2006, 3006, 1000];

/** Others than these belong to messages of apps, such as the moves of a game. */
export function isReactionCode(code: number | null | undefined): code is number {
  return code === 1000 || (typeof code === "number" && code >= 2000 && code < END_OF_REMOVALS);
}

export const isRemovalType = (code: number): boolean => code >= FIRST_REMOVAL && code < END_OF_REMOVALS;

export const removalToAddType = (code: number): number => code - REMOVAL_OFFSET;

/** Of a removal, the name of what it takes back. */
export function resolveReactionType(code: number): string {
  return NAMES[isRemovalType(code) ? removalToAddType(code) : code] ?? `reaction-${code}`;
}

export interface AssociatedMessage {
  readonly targetGuid: string;
  readonly targetPart?: number;
}

/** "p:0/GUID" for a part of a message, "bp:GUID" for what an app shows, or the GUID alone. */
export function parseAssociatedMessageGuid(
  reference: string | null | undefined,
): AssociatedMessage | undefined {
  const [, part, targetGuid] = /^(?:p:(\d+)\/|bp:)?([^/]+)$/.exec(reference ?? "") ?? [];
  if (!targetGuid) return undefined;
  return { targetGuid, ...(part !== undefined && { targetPart: Number(part) }) };
}
