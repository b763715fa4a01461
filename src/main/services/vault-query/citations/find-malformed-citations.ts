import { CITATION_HANDLE, type CitationMap } from "./citation-map.ts";
import { citationMapBlockIds } from "./citation-map-block-ids.ts";

// The last group is the closing bracket. These also take what is never closed, to pass over it: a text with thousands of
// "[" would otherwise take minutes.
const BRACKETED = /\[([^\]\n]+)(\]?)/g;
const BLOCK_LINK = /\[([^\]]+)\]?(?:\(kestrune:\/\/block\/([^\s)]+)(\)?))?/g;
const PARENTHESISED = /\((?:[SBN]|src_)\d+\)/g;

const MISSPELT_HANDLES = [/^[SBN](?:\s+|-)\d+$/, /^source\s+\d+$/i, /^block[\s-]?\d+$/i];
const SEVERAL_HANDLES = /^(?:[SBN]|src_)\d+(?:(?:\s*[,;&–-]\s*|\s+(?:and\s+)?)(?:[SBN]|src_)\d+)+$/;

/** What a model may have meant as a citation, but nobody can follow. Each span once, as it stands in the text. */
export function findMalformedCitations(text: string, citationMap: CitationMap): string[] {
  const blockIds = new Set(citationMapBlockIds(citationMap));
  const bracketed = findClosed(text, BRACKETED).filter(([, inside = ""]) => {
    const name = inside.trim();
    return MISSPELT_HANDLES.some((form) => form.test(name)) || (/^\d+$/.test(name) && blockIds.has(name));
  });
  const links = findClosed(text, BLOCK_LINK).filter(
    ([, title = "", id = ""]) => !CITATION_HANDLE.test(title.trim()) && blockIds.has(id),
  );
  const spans = [...bracketed, ...links, ...text.matchAll(PARENTHESISED)].map(([span]) => span);
  return [...new Set(spans)];
}

/** Several handles in one pair of brackets. */
export function findJoinedCitations(text: string): string[] {
  const joined = findClosed(text, BRACKETED).filter(([, inside = ""]) => SEVERAL_HANDLES.test(inside.trim()));
  return [...new Set(joined.map(([span]) => span))];
}

function findClosed(text: string, pattern: RegExp): RegExpExecArray[] {
  return [...text.matchAll(pattern)].filter((found) => found.at(-1));
}
