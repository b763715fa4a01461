/*
 * Turns the finished tree into the versions of a mail's text that are kept in its metadata:
 * markdown, plain text, and both again for the primary content. Everything is derived from one
 * string of markdown, so the versions agree with each other. The tree is only read and given back
 * as it came.
 */
import type { Element, Root } from "hast";
import type { SyncEmailParserPlugin } from "../email-parser-plugin.ts";
import { analyzeMarkdownStructure } from "../markdown/analyze-markdown-structure.ts";
import { astToMarkdown, type MarkdownOptions } from "../markdown/ast-to-markdown.ts";
import { extractPrimaryContentMarkdown } from "../markdown/extract-primary-content.ts";
import { withoutNotes } from "../markdown/left-out-formats.ts";
import { markdownToPlainText } from "../markdown/markdown-to-plain-text.ts";

export interface GenerateMarkdownOptions extends Partial<MarkdownOptions> {
  /** Both have to be on for boilerplate to be left out of the primary content. */
  readonly extractPrimaryContent?: boolean;
  readonly stripSignatures?: boolean;
}

/** Writes the mail as markdown and as plain text into its metadata. */
export function generateMarkdown(options: GenerateMarkdownOptions = {}): SyncEmailParserPlugin {
  const settings = {
    includeImages: true,
    includeLinks: true,
    includeTrackingPixels: false,
    preserveTables: true,
    tableStrategy: "detect" as const,
    detectLayoutTables: true,
    escapePipeCharacters: true,
    notesFormats: false,
    extractPrimaryContent: true,
    stripSignatures: true,
    ...options,
  };
  return {
    name: "generateMarkdown",
    priority: 10,
    transform(tree, { metadata, patterns }) {
      const noted = astToMarkdown(tree, settings);
      // Only with notesFormats does the writer's output differ from the plain markdown. The steps
      // below have to work on the version without notes.
      const markdown = settings.notesFormats ? withoutNotes(noted) : noted;
      // Relies on the patterns found so far, so plugins that add some have to run before this one.
      const primaryContent =
        settings.extractPrimaryContent && settings.stripSignatures
          ? extractPrimaryContentMarkdown(markdown, patterns)
          : markdown;
      const plainText = markdownToPlainText(markdown);
      // Spares a second conversion where nothing was left out.
      const primaryPlainText = primaryContent === markdown ? plainText : markdownToPlainText(primaryContent);
      // Replaces earlier versions as a whole. The noted one is there only if it differs, and
      // isOfPictures only if it is true, as spreading false adds no key.
      metadata.contentVersions = {
        markdown,
        ...(noted !== markdown && { noted }),
        ...(!hasWords(tree) && { isOfPictures: true }),
        plainText,
        primaryContent,
        primaryPlainText,
      };
      metadata.contentStructure = analyzeMarkdownStructure(markdown);
      return tree;
    },
  };
}

/**
 * Looks for a letter or digit at any depth and stops at the first. White space, punctuation and
 * comments don't count, so a mail of dashes has no words.
 */
const hasWords = ({ children }: Root | Element): boolean =>
  children.some((child) =>
    child.type === "text" ? /[\p{L}\p{N}]/u.test(child.value) : child.type === "element" && hasWords(child),
  );
