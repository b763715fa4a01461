import { stripLeadingBoilerplateBlocks } from "../local-ai/blocks/turn-title.ts";

const OPENING_TAG = /^<([a-z][\w-]*)(?:\s[^>]*)?>/i;

/**
 * What is left of a message without the blocks that Codex puts before it. Whatever these are about, their tags have "_" or
 * "-" in their names: others are HTML that a person sends.
 */
export function withoutProgramBlocks(text: string): string {
  let rest = text.trim();
  for (let before = ""; before !== rest; ) {
    before = rest;
    rest = stripLeadingBoilerplateBlocks(skipTaggedBlocks(rest)) ?? "";
  }
  return rest;
}

function skipTaggedBlocks(text: string): string {
  let rest = text;
  for (;;) {
    const [tag, name = ""] = OPENING_TAG.exec(rest) ?? [];
    if (!tag || !/[_-]/.test(name)) return rest;
    const closing = `</${name}>`;
    const end = tag.endsWith("/>") ? tag.length : rest.indexOf(closing) + closing.length;
    if (end < tag.length) return rest;
    rest = rest.slice(end).trimStart();
  }
}
