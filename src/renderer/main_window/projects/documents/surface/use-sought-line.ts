import { type RefObject, useEffect, useRef } from "react";
import { markSought } from "../../../content/mark-sought.ts";
import { useRoute } from "../../../routing/route.ts";
import type { Line } from "../text/lines.ts";

/** Leads to the paragraph that the address names, and to what was searched for in it. */
export function useSoughtLine(surface: RefObject<HTMLElement | null>, lines: readonly Line[]): void {
  const { at, q = "" } = useRoute().params;
  const shown = useRef<string>(undefined);
  useEffect(() => {
    const wanted = `${at} ${q}`;
    if (!at || shown.current === wanted) return;
    const first = surface.current?.children[lines.findIndex(({ key }) => key === at)];
    if (!first) return;
    shown.current = wanted;
    // Code and quotes have several lines.
    let place: Range | undefined;
    for (let line: Element | null = first; line && !place; line = line.nextElementSibling) {
      place = markSought(line, q);
    }
    (place?.startContainer.parentElement ?? first).scrollIntoView({ block: "center" });
  }, [surface, lines, at, q]);
}
