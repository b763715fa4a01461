import { type KeyboardEvent, type MouseEvent, type RefObject, useEffect, useRef } from "react";
import { useRoute } from "../routing/route.ts";

/** The link by which each step of the window's history was left. */
const leftBy = new Map<string, string>();

const stepOfHistory = (): string => window.navigation.currentEntry?.key ?? "";

/** How long what leads on may take to be listed again, in milliseconds. */
const PATIENCE_MS = 3000;

/** Screen readers say where one is, and the next tab leads into the screen. */
export const focusTitle = (): void =>
  document.querySelector<HTMLElement>("main h1")?.focus({ preventScroll: true });

const SCROLLING_KEYS = [" ", "PageDown", "PageUp", "ArrowDown", "ArrowUp", "End", "Home"];

/** Pressed on the title, the keys that scroll do so with what is below it, where that is marked by `data-scrolls`. */
function leadScrolling({ key, target, currentTarget }: KeyboardEvent<HTMLElement>): void {
  const isOnTitle = (target as Element).matches("h1");
  if (!isOnTitle || !SCROLLING_KEYS.includes(key)) return;
  currentTarget.querySelector<HTMLElement>("[data-scrolls]")?.focus({ preventScroll: true });
}

/** Gives a new screen the focus. Who goes back stands on the link that led away. */
export function useScreenFocus(screen: RefObject<HTMLElement | null>, title: string) {
  const { path } = useRoute();
  const shown = useRef({ path: "", title: "" });
  useEffect(() => {
    document.title = `${title} – Kestrune`;
    const isOther = shown.current.path !== path && shown.current.title !== title;
    shown.current = { path, title };
    const { activeElement } = document;
    const isFree = !activeElement || activeElement === document.body;
    // A field of the screen that takes the focus itself keeps it.
    if (!isFree && (!isOther || screen.current!.contains(activeElement))) return;
    focusTitle();
    const link = leftBy.get(stepOfHistory());
    if (isOther && link) focusOnceListed(screen.current!, link);
  }, [screen, path, title]);
  const onClickCapture = ({ target }: MouseEvent) => {
    const href = (target as Element).closest("a")?.getAttribute("href");
    if (href?.startsWith("#")) leftBy.set(stepOfHistory(), href);
  };
  return { onClickCapture, onKeyDown: leadScrolling };
}

function focusOnceListed(screen: HTMLElement, href: string): void {
  const start = document.activeElement;
  const look = () => {
    const link = [...screen.querySelectorAll("a")].find((each) => each.getAttribute("href") === href);
    const isStillThere = document.activeElement === start;
    if (link || !isStillThere) end();
    if (isStillThere) link?.focus({ preventScroll: true });
  };
  const changes = new MutationObserver(look);
  const end = () => changes.disconnect();
  changes.observe(screen, { childList: true, subtree: true });
  setTimeout(end, PATIENCE_MS);
  look();
}
