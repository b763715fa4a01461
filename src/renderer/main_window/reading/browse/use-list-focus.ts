import { type KeyboardEvent, useEffect, useRef } from "react";
import { type BrowseRoute, closeEntry } from "./browse-route.ts";

export const focusList = (): void => document.querySelector<HTMLElement>("[role=tree]")?.focus();

/** Brings whoever leaves a document back to the list. Answers what to do with the keys pressed in the document. */
export function useListFocus(route: BrowseRoute) {
  const { rootId } = route;
  const lastRootId = useRef(rootId);
  useEffect(() => {
    const isClosed = rootId === undefined && lastRootId.current !== undefined;
    if (isClosed && document.activeElement === document.body) focusList();
    lastRootId.current = rootId;
  }, [rootId]);
  return ({ key, target, currentTarget }: KeyboardEvent<Element>) => {
    // Not for what the text has opened above the window.
    const isInText = (target as Element).closest("[data-scrolls]") && currentTarget.contains(target as Node);
    if (key !== "Escape" || !isInText) return;
    focusList();
    const isListHidden = currentTarget.contains(document.activeElement);
    if (isListHidden) closeEntry(route);
  };
}
