import { useEffect } from "react";
import { keepAddress, recallAddress } from "./kept-addresses.ts";
import { placeOf } from "./place-of.ts";
import { goTo, hrefTo, parseRoute } from "./route.ts";

/** Their pages are the same for every vault. */
const OF_ALL_VAULTS = ["settings", "vaults"];

/** The vault in whose places one is; null between two vaults, undefined before the first. */
let vaultId: string | null | undefined;
/** Where one was taken when the vault was left. */
let betweenVaults = "";
/** The vault of each step of the window's history. */
const vaultOfStep = new Map<string, string>();

const stepOfHistory = (): string => window.navigation.currentEntry?.key ?? "";

/** Keeps what is open in each place, for whoever comes back to it. To be called before anything is shown. */
export function followPlaces(): void {
  window.addEventListener("hashchange", note);
}

function note(): void {
  if (!vaultId) return;
  const step = stepOfHistory();
  const isOfOther = (vaultOfStep.get(step) ?? vaultId) !== vaultId;
  vaultOfStep.set(step, vaultId);
  // Whoever goes back beyond the opening of this vault.
  if (isOfOther && leaveContent()) return;
  const address = window.location.hash;
  keepAddress({ vaultId, place: placeOf(parseRoute(address)), address });
}

/** To be called before another vault is shown: what the address names within a screen belongs to this one. */
export function leaveVault(): void {
  vaultId = null;
  leaveContent();
  betweenVaults = window.location.hash;
}

/** Shows the screen where one is as it was left in this vault, unless a link has led elsewhere meanwhile. */
export function enterVault(id: string): void {
  if (vaultId === id) return;
  const isFirst = vaultId === undefined;
  const isLink = vaultId === null && window.location.hash !== betweenVaults;
  vaultId = id;
  vaultOfStep.set(stepOfHistory(), id);
  if (isFirst || isLink || !leaveContent()) note();
}

/** Shows the same screen as the vault has it, if there is one, or its beginning. False for what belongs to no vault. */
function leaveContent(): boolean {
  const [screen = ""] = parseRoute(window.location.hash).parts;
  if (OF_ALL_VAULTS.includes(screen)) return false;
  window.history.replaceState(...asLeft(`/${screen}`));
  window.dispatchEvent(new HashChangeEvent("hashchange"));
  return true;
}

/**
 * Leads to a place, such as "/ask" or "/browse/7", as it was left. Whoever is there already comes to its beginning, and
 * from there to its top.
 */
export function returnTo(path: string): void {
  const { hash } = window.location;
  if (placeOf(parseRoute(hash)) !== placeOf(parseRoute(path))) {
    const [state, , address] = asLeft(path);
    window.location.hash = address;
    window.history.replaceState(state, "");
  } else if (hash !== hrefTo(path)) goTo(path);
  else for (const part of document.querySelectorAll("main [data-scrolls]")) part.scrollTo({ top: 0 });
}

/** For the window's history. */
function asLeft(path: string): [state: object, title: "", address: string] {
  const address = vaultId ? recallAddress(vaultId, placeOf(parseRoute(path))) : null;
  return [{ asLeft: address }, "", address ?? hrefTo(path)];
}

/** Whether a place is shown as it was left, rather than as a link wants it. */
export const isAsLeft = (): boolean => window.history.state?.asLeft === window.location.hash;

/** What the address says of the thing that is open, rather than of its list. */
const OF_OPENED = ["at", "q", "read", "in"];

/** Whoever only came back to a place sees its list when what was open there is gone. */
export function useListInstead(isGone: boolean): void {
  useEffect(() => {
    if (!isGone || !isAsLeft()) return;
    const route = parseRoute(window.location.hash);
    const ofList = Object.entries(route.params).filter(([name]) => !OF_OPENED.includes(name));
    goTo(`/${placeOf(route)}`, Object.fromEntries(ofList), { replace: true });
  }, [isGone]);
}
