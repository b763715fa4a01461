const CODE_FENCE = /^```\w*\s([\s\S]*?)```$/;
// Brackets within texts don't count.
const TEXT_OR_BRACKET = /"(?:[^"\\]|\\[\s\S])*"|[[\]{}]/g;

export interface LocatedJson {
  readonly json: string;
  readonly isWholeText: boolean;
}

/** Finds a value of the wanted kind in what a model says. Whether it is valid remains to be seen. */
export function locateJson(text: string, kind: "object" | "array"): LocatedJson | undefined {
  const json = CODE_FENCE.exec(text)?.[1]?.trim() ?? text;
  if (isValid(json)) return { json, isWholeText: true };
  const candidates = findBracketed(json, kind === "object" ? "{" : "[");
  const found = candidates.find(isValid) ?? candidates[0];
  return found === undefined ? undefined : { json: found, isWholeText: false };
}

function findBracketed(text: string, opening: string): string[] {
  const found: string[] = [];
  let start = -1;
  let depth = 0;
  for (const { 0: mark, index } of text.matchAll(TEXT_OR_BRACKET)) {
    if (start < 0 && mark !== opening) continue;
    if (start < 0) start = index;
    if (mark === "{" || mark === "[") depth += 1;
    else if (mark === "}" || mark === "]") depth -= 1;
    if (depth > 0) continue;
    found.push(text.slice(start, index + 1));
    start = -1;
  }
  // The reply was cut off.
  if (start >= 0) found.push(text.slice(start));
  return found;
}

function isValid(json: string): boolean {
  try {
    JSON.parse(json);
    return true;
  } catch {
    return false;
  }
}
