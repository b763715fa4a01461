import { parseTagAttributes } from "../../../parsing/markdown/parse-tag-attributes.ts";
import { type ScannedLink, scanLinks } from "./scan-links.ts";

const TAG = /<img\s[^<>]*>/gi;
const BY_NAME = /!\[([^[\]\n]+)\](?:\[([^[\]\n]*)\])?(?!\()/g;
const DEFINITION = /^[ \t>]*\[([^[\]\n]+)\]:[ \t]*(<[^<>\n]+>|[^\s<>]+)/gm;

/** The pictures that a note shows, in whatever way: `![a](x.png)`, `![a][x]` or `<img src="x.png">`. */
export function* scanPictures(text: string): Generator<ScannedLink> {
  yield* scanLinks(text, { kind: "image", allowsBrackets: true });
  for (const { 0: tag, index: position } of text.matchAll(TAG)) {
    const attributes = parseTagAttributes(tag);
    const source = attributes.get("src");
    const target = source && /\s/.test(source) ? `<${source}>` : source;
    if (target) yield { label: attributes.get("alt") ?? "", target, position };
  }
  if (!text.includes("]:")) return;
  const definitions = new Map(
    Array.from(text.matchAll(DEFINITION), ([, name = "", target = ""]) => [toKey(name), target]),
  );
  for (const { 1: label = "", 2: name, index: position } of text.matchAll(BY_NAME)) {
    const target = definitions.get(toKey(name || label));
    if (target !== undefined) yield { label, target, position };
  }
}

const toKey = (name: string): string => name.trim().replace(/\s+/g, " ").toLowerCase();
