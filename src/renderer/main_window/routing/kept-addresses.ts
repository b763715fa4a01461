import { writeLog } from "../bridge/write-log.ts";
import { parseRoute } from "./route.ts";

/** What was open in a place when it was left. */
export interface KeptAddress {
  readonly vaultId: string;
  readonly place: string;
  readonly address: string;
}

const PREFIX = "kestrune.place.";

const nameOf = (vaultId: string, place: string): string => `${PREFIX}${vaultId} ${place}`;

export const recallAddress = (vaultId: string, place: string): string | null =>
  localStorage.getItem(nameOf(vaultId, place));

export function keepAddress({ vaultId, place, address }: KeptAddress): void {
  try {
    localStorage.setItem(nameOf(vaultId, place), address);
  } catch (error) {
    writeLog("warn", "What is open in a place could not be kept", { error });
  }
}

export const listKeptAddresses = (): KeptAddress[] =>
  Object.keys(localStorage)
    .filter((name) => name.startsWith(PREFIX))
    .map((name) => {
      const [vaultId = "", place = ""] = name.slice(PREFIX.length).split(" ");
      return { vaultId, place, address: localStorage.getItem(name) ?? "" };
    });

/** An address holds the words that were searched for: none may outlive what it leads to. */
export function forgetAddresses(isGone: (kept: KeptAddress) => boolean): void {
  for (const kept of listKeptAddresses()) {
    if (isGone(kept)) localStorage.removeItem(nameOf(kept.vaultId, kept.place));
  }
}

/** Of one search or of all, in one vault or in all: where it was typed, and in what it led to. */
export function forgetSearchedWords(vaultId?: string, search?: string): void {
  const wanted = search && spellAlike(search);
  forgetAddresses((kept) => {
    const { q } = parseRoute(kept.address).params;
    const isThere = vaultId === undefined || kept.vaultId === vaultId;
    return isThere && q !== undefined && (!wanted || spellAlike(q) === wanted);
  });
}

const spellAlike = (text: string): string => text.toLowerCase().trim().replace(/\s+/g, " ");
