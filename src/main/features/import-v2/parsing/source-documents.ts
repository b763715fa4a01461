/*
 * Gives each data source its document class and fills the registry that turns syntax nodes into
 * annotations. All the registering happens once, when the module is first loaded: static blocks
 * run as their classes are defined, from top to bottom, and the calls after the classes come last.
 * That order decides which transformer gets a node that several accept, so moving a class or a
 * call can change results. Since the registry knows no sources, a transformer added for one of
 * them serves the rest too. Callers then pick a class by name, with MarkdownSource as the
 * fallback.
 */
import { DATASOURCE_ALIASES } from "../shared/datasource-aliases.ts";
import { type AnnotationClass, AnnotationDocument } from "./annotation-document.ts";
import { TransformerRegistry } from "./transformer-registry.ts";
import { CLAUDE_TRANSFORMERS } from "./transformers/claude/claude-blocks.ts";
import * as enmlBlocks from "./transformers/enml/enml-blocks.ts";
import * as enmlMarks from "./transformers/enml/enml-marks.ts";
import { Callout_Block } from "./transformers/markdown/callout-block.ts";
import { CitationMarker_Mark } from "./transformers/markdown/citation-marker-mark.ts";
import { Date_Mark } from "./transformers/markdown/date-mark.ts";
import { EntityReference_Mark } from "./transformers/markdown/entity-reference-mark.ts";
import { BulletList_Block, ListItem_Block, OrderedList_Block } from "./transformers/markdown/list-blocks.ts";
import {
  Audio_Object,
  File_Object,
  Image_Object,
  Video_Object,
} from "./transformers/markdown/media-objects.ts";
import { Table_Block, TableCell_Block, TableRow_Block } from "./transformers/markdown/table-blocks.ts";
import {
  Blockquote_Block,
  Fence_Block,
  Heading_Block,
  Paragraph_Block,
} from "./transformers/markdown/text-blocks.ts";
import {
  Delete_Mark,
  Emphasis_Mark,
  Formula_Mark,
  Highlight_Mark,
  InlineCode_Mark,
  Link_Mark,
  Strong_Mark,
  Subscript_Mark,
  Superscript_Mark,
} from "./transformers/markdown/text-marks.ts";
import {
  RoamAlias_Mark,
  RoamHighlight_Mark,
  RoamItalic_Mark,
  RoamTag_Mark,
  RoamWikilink_Mark,
} from "./transformers/roam/roam-marks.ts";
import {
  RoamAttribute_Object,
  RoamBlockReference_Object,
  RoamComponent_Object,
  RoamEmbed_Object,
  RoamImage_Object,
} from "./transformers/roam/roam-objects.ts";
import { WordHighlight_Mark, WordStyledSpan_Mark } from "./transformers/word/word-marks.ts";

/**
 * ListItem_Block is not in this list but is registered after the classes, so it comes behind the
 * Claude and Roam transformers.
 */
const MARKDOWN_TRANSFORMERS = [
  Paragraph_Block,
  Blockquote_Block,
  Callout_Block,
  Heading_Block,
  Fence_Block,
  BulletList_Block,
  OrderedList_Block,
  Table_Block,
  TableRow_Block,
  TableCell_Block,
  Strong_Mark,
  Emphasis_Mark,
  Link_Mark,
  InlineCode_Mark,
  Superscript_Mark,
  Subscript_Mark,
  Formula_Mark,
  Audio_Object,
  File_Object,
  Image_Object,
  Video_Object,
];

const UNIVERSAL_SCHEMA = [
  ...MARKDOWN_TRANSFORMERS,
  ListItem_Block,
  Date_Mark,
  EntityReference_Mark,
  CitationMarker_Mark,
];

/**
 * No subclass here overrides the schema, so each source class inherits this same list; they differ
 * in their content type and in what they register.
 */
class SourceDocument extends AnnotationDocument {
  static override readonly schema: readonly AnnotationClass[] = UNIVERSAL_SCHEMA;
}

// Each class registers what its source needs, in this order: the first transformer that accepts a node transforms it.

export class MarkdownSource extends SourceDocument {
  static override readonly contentType = "application/vnd.atjson+kestrune-markdown";

  static {
    TransformerRegistry.registerAll(MARKDOWN_TRANSFORMERS);
  }
}

export class ChatGptSource extends SourceDocument {
  static override readonly contentType = "application/vnd.atjson+kestrune-chatgpt";

  static {
    TransformerRegistry.registerAll([EntityReference_Mark, CitationMarker_Mark]);
  }
}

export class ClaudeSource extends SourceDocument {
  static override readonly contentType = "application/vnd.atjson+kestrune-claude";

  static {
    TransformerRegistry.registerAll(CLAUDE_TRANSFORMERS);
  }
}

export class RoamSource extends SourceDocument {
  static override readonly contentType = "application/vnd.atjson+kestrune-roam";

  static {
    // By now the transformers of Markdown, ChatGPT and Claude are registered, so one of these gets
    // a node only if none of those accepts it. Date_Mark is registered nowhere else in this
    // module, yet date nodes from other sources reach it too.
    TransformerRegistry.registerAll([
      Date_Mark,
      RoamTag_Mark,
      RoamWikilink_Mark,
      RoamBlockReference_Object,
      RoamComponent_Object,
      RoamHighlight_Mark,
      RoamItalic_Mark,
      RoamImage_Object,
      RoamEmbed_Object,
      RoamAlias_Mark,
      RoamAttribute_Object,
    ]);
  }
}

/**
 * Registers nothing of its own and relies on what the rest of the module registers, as do the
 * three classes after it.
 */
export class MboxSource extends SourceDocument {
  static override readonly contentType = "application/vnd.atjson+kestrune-mbox";
}

export class ObsidianSource extends SourceDocument {
  static override readonly contentType = "application/vnd.atjson+kestrune-obsidian";
}

export class NotionSource extends SourceDocument {
  static override readonly contentType = "application/vnd.atjson+kestrune-notion";
}

export class SlackSource extends SourceDocument {
  static override readonly contentType = "application/vnd.atjson+kestrune-slack";
}

// Lists of all sources have items, and Word documents lie in folders of all kinds.
TransformerRegistry.registerAll([ListItem_Block, WordStyledSpan_Mark, WordHighlight_Mark]);
// Words that somebody crossed out would else be read as if they still held.
TransformerRegistry.registerAll([Delete_Mark, Highlight_Mark]);
// No other transformer accepts what notes of Evernote consist of.
TransformerRegistry.registerAll([...Object.values(enmlBlocks), ...Object.values(enmlMarks)]);

/**
 * Two names may share a class: "mbox" and "outlook-pst" both lead to MboxSource.
 */
export const SOURCE_CLASSES: ReadonlyMap<string, typeof SourceDocument> = new Map<
  string,
  typeof SourceDocument
>([
  ["markdown", MarkdownSource],
  ["chatgpt", ChatGptSource],
  ["claude", ClaudeSource],
  ["roam-research", RoamSource],
  ["mbox", MboxSource],
  ["outlook-pst", MboxSource],
  ["obsidian", ObsidianSource],
  ["notion", NotionSource],
  ["slack", SlackSource],
]);

/**
 * An alias is resolved just once, and a name that is no alias is looked up as it stands. A name
 * without a class gives MarkdownSource, so callers never get undefined; "outlook-pst", unless it
 * is an alias itself, gives MboxSource.
 */
export function sourceClassOf(datasource: string): typeof SourceDocument {
  return SOURCE_CLASSES.get(DATASOURCE_ALIASES.get(datasource) ?? datasource) ?? MarkdownSource;
}
