/*
 * Brings the encrypted texts of Evernote notes into the export. addEncryptedTexts has to run on
 * the block records before they are rendered: it copies each text from the markup into the
 * attribute "encrypted", where the rule made below finds it.
 */
import type { PlainRecord } from "../../../../../../shared/values.ts";
import { attributesOf } from "../annotation-records.ts";
import { escapeMarkdownText } from "../escape-markdown.ts";
import { createAttributeRule } from "../rule-families.ts";
import type { TransformRule } from "../transform-rule.ts";
import { NO_LOSS, ruleFor, textIn } from "./rule-basics.ts";

const TYPE = "evernote_crypt";
/**
 * Captures what follows the opening tag up to the next "<". matchAll requires the g flag.
 */
const ENCRYPTED = /<en-crypt\b[^>]*>([^<]*)/g;

/** What is encrypted stands in the markup of its note alone. Whoever has the password can't do without it. */
export function addEncryptedTexts(blocks: PlainRecord[], content: string): PlainRecord[] {
  if (!content.includes("<en-crypt")) return blocks;
  const texts = content.matchAll(ENCRYPTED);
  return blocks.map((block) => {
    if (block.type !== TYPE) return block;
    // The blocks share one iterator, so the second encrypted block gets the second match. Once the
    // matches run out the text is "", and the rule writes the name alone.
    const [, encrypted = ""] = texts.next().value ?? [];
    return { ...block, attributes: { ...attributesOf(block), encrypted } };
  });
}

export function createEncryptedTextRule(targetFormat: string): TransformRule {
  const isMarkdown = targetFormat === "markdown";
  return createAttributeRule({
    ...ruleFor(TYPE, targetFormat),
    ...NO_LOSS,
    render: (_text, attributes) => {
      const hint = textIn(attributes, "hint");
      // The source may wrap the text over lines; "RU5\nD" becomes "RU5D".
      const encrypted = textIn(attributes, "encrypted")?.replace(/\s+/g, "");
      const name = `Encrypted text${hint ? ` (hint: ${isMarkdown ? escapeMarkdownText(hint) : hint})` : ""}`;
      if (!encrypted) return name;
      // Inside backticks Markdown takes the text literally, so it isn't escaped as the hint is.
      return `${name}: ${isMarkdown ? `\`${encrypted}\`` : encrypted}`;
    },
  });
}
