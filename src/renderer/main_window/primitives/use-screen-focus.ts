import { type KeyboardEvent, type MouseEvent, type RefObject, useEffect } from "react";
import { useRoute } from "../routing/route.ts";

/** The link by which each step of the window's history was left. */
const leftBy = new Map<string, string>();

const stepOfHistory = (): string => window.navigation.currentEntry?.key ?? "";

/** How long what leads on may take to be listed again, in milliseconds. */
const PATIENCE_MS = 3000;

/** Screen readers say where one is, and the next tab leads into the screen. */
const focusTitle = (): void => document.querySelector<HTMLElement>("main h1")?.focus({ preventScroll: true });

/**
 * Where a dialog was opened, or to the screen's title when that is gone, such as the menu of a deleted row. A dialog that
 * has opened meanwhile keeps it.
 */
export function returnFocus(opener: Element | null): void {
  if (document.activeElement?.closest("[role=dialog], [role=alertdialog]")) return;
  const hasOpener = opener instanceof HTMLElement && opener.isConnected && opener !== document.body;
  if (hasOpener) opener.focus({ preventScroll: true });
  else focusTitle();
}

const SCROLLING_KEYS = [" ", "PageDown", "PageUp", "ArrowDown", "ArrowUp", "End", "Home"];

/** Pressed on the title, the keys that scroll do so with what is below it, where that is marked by `data-scrolls`. */
function leadScrolling({ key, target, currentTarget }: KeyboardEvent<HTMLElement>): void {
  const isOnTitle = (target as Element).matches("h1");
  if (!isOnTitle || !SCROLLING_KEYS.includes(key)) return;
  currentTarget.querySelector<HTMLElement>("[data-scrolls]")?.focus({ preventScroll: true });
}

let shownPath = "";

/** Gives a new screen the focus. Who goes back stands on the link that led away. */
export function useScreenFocus(screen: RefObject<HTMLElement | null>, title: string) {
  const { path } = useRoute();
  useEffect(() => {
    document.title = `${title} – Kestrune`;
  }, [title]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another title may stand for another screen of the place
  useEffect(() => {
    const isNew = shownPath !== path;
    shownPath = path;
    const { activeElement } = document;
    const isFree = !activeElement || activeElement === document.body;
    // What the screen itself has given the focus keeps it, and so does a dialog.
    const isInFrame = !screen.current!.contains(activeElement) && activeElement?.closest("#root");
    if (!isFree && !(isNew && isInFrame)) return;
    focusTitle();
    const link = leftBy.get(stepOfHistory());
    if (isNew && link) focusOnceListed(link);
  }, [screen, path, title]);
  const onClickCapture = ({ target }: MouseEvent) => {
    const href = (target as Element).closest("a")?.getAttribute("href");
    if (href?.startsWith("#")) leftBy.set(stepOfHistory(), href);
  };
  return { onClickCapture, onKeyDown: leadScrolling };
}

function focusOnceListed(href: string): void {
  const main = document.querySelector("main")!;
  const look = () => {
    const link = [...main.querySelectorAll("a")].find((each) => each.getAttribute("href") === href);
    const isOnTitle = document.activeElement?.matches("body, h1") ?? true;
    if (link || !isOnTitle) end();
    if (isOnTitle) link?.focus({ preventScroll: true });
  };
  const changes = new MutationObserver(look);
  const end = () => changes.disconnect();
  changes.observe(main, { childList: true, subtree: true });
  setTimeout(end, PATIENCE_MS);
  look();
}
