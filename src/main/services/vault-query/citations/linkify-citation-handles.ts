import type { CitationMap } from "./citation-map.ts";
import { CITATION } from "./cited-handles.ts";

/** Makes each cited handle a link to its block. What is a link already, or has no source, stays as it is. */
export function linkifyCitationHandles(text: string, citationMap: CitationMap): string {
  return text.replace(CITATION, (citation: string, handle: string, position: number) => {
    const source = Object.hasOwn(citationMap, handle) ? citationMap[handle] : undefined;
    const isLink = text[position + citation.length] === "(";
    return source && !isLink ? `[${handle}](${source.uri})` : citation;
  });
}
