import { CITATION_HANDLE, type CitationMap } from "./citation-map.ts";
import { citationMapBlockIds } from "./citation-map-block-ids.ts";

// No pattern looks past a further "[": a text with thousands of them would otherwise take minutes.
const BRACKETED = /\[([^[\]\n]+)\]/g;
const BLOCK_LINK = /\[([^[\]]+)\]\(kestrune:\/\/block\/([^\s)]+)\)/g;
const PARENTHESISED = /\((?:[SBN]|src_)\d+\)/g;

const MISSPELT_HANDLES = [/^[SBN](?:\s+|-)\d+$/, /^source\s+\d+$/i, /^block[\s-]?\d+$/i];
const SEVERAL_HANDLES = /^(?:[SBN]|src_)\d+(?:(?:\s*[,;&–-]\s*|\s+(?:and\s+)?)(?:[SBN]|src_)\d+)+$/;

/** What a model may have meant as a citation, but nobody can follow. Each span once, as it stands in the text. */
export function findMalformedCitations(text: string, citationMap: CitationMap): string[] {
  const blockIds = new Set(citationMapBlockIds(citationMap));
  const bracketed = [...text.matchAll(BRACKETED)].filter(([, inside = ""]) => {
    const name = inside.trim();
    return MISSPELT_HANDLES.some((form) => form.test(name)) || (/^\d+$/.test(name) && blockIds.has(name));
  });
  const links = [...text.matchAll(BLOCK_LINK)].filter(
    ([, title = "", id = ""]) => !CITATION_HANDLE.test(title.trim()) && blockIds.has(id),
  );
  const spans = [...bracketed, ...links, ...text.matchAll(PARENTHESISED)].map(([span]) => span);
  return [...new Set(spans)];
}

/** Several handles in one pair of brackets. */
export function findJoinedCitations(text: string): string[] {
  const joined = [...text.matchAll(BRACKETED)].filter(([, inside = ""]) =>
    SEVERAL_HANDLES.test(inside.trim()),
  );
  return [...new Set(joined.map(([span]) => span))];
}
