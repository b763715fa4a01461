import { type MouseEvent, type RefObject, useEffect, useRef } from "react";
import { useRoute } from "../routing/route.ts";

/** The link by which each step of the window's history was left. */
const leftBy = new Map<string, string>();

const stepOfHistory = (): string => window.navigation.currentEntry?.key ?? "";

/** How long what leads on may take to be listed again, in milliseconds. */
const PATIENCE_MS = 3000;

/**
 * Gives a new screen's title the focus, so that screen readers say where one is and the next tab leads into it.
 * Who goes back stands on the link that led away.
 */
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
    screen.current!.querySelector("h1")!.focus({ preventScroll: true });
    const link = leftBy.get(stepOfHistory());
    if (isOther && link) return focusOnceListed(screen.current!, link);
  }, [screen, path, title]);
  const noteLink = ({ target }: MouseEvent) => {
    const href = (target as Element).closest("a")?.getAttribute("href");
    if (href?.startsWith("#")) leftBy.set(stepOfHistory(), href);
  };
  return { noteLink };
}

function focusOnceListed(screen: HTMLElement, href: string): () => void {
  const look = () => {
    const link = [...screen.querySelectorAll("a")].find((each) => each.getAttribute("href") === href);
    const isElsewhere = document.activeElement !== screen.querySelector("h1");
    if (!link && !isElsewhere) return;
    end();
    if (!isElsewhere) link?.focus({ preventScroll: true });
  };
  const changes = new MutationObserver(look);
  const end = () => changes.disconnect();
  changes.observe(screen, { childList: true, subtree: true });
  setTimeout(end, PATIENCE_MS);
  look();
  return end;
}
