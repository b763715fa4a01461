import type { UnreadParts } from "../../../../../shared/reading/unread-parts.ts";
import type { ComponentEntity } from "../parsing/component-entity.ts";
import type { PropertyFlags } from "../shared/vocabulary/property-flags.ts";
import type { Shape } from "../shared/vocabulary/shapes.ts";

/**
 * What importers tell of a block besides its text. All of it is optional, and each importer adds what only its own
 * texts and reports need. Vaults keep it: a change of it in the next version changes every block that is imported again.
 */
export interface BlockMetadata {
  /** What the block is. By it the window knows conversations, whose turn is whose, posts, folders and bookmarks. */
  readonly shape?: Readonly<Shape>;
  /** What the block is about. Blocks within a text have none. */
  readonly entity?: {
    /** An `EntityType`. Reports and filters go by it. */
    readonly type: string;
    readonly subtype?: string;
    readonly variant?: string;
    /**
     * Searches find what the window shows of them, such as names, titles and tags: those keys stand in
     * `is-searched-property.ts`. The `location` leads to a file.
     */
    readonly properties?: Readonly<Record<string, unknown>>;
  };
  /** Whether it holds pictures, links and the like, for filters. */
  readonly propertyFlags?: Readonly<PropertyFlags>;
  /** Pictures, files, links and code in it. Parsing shows from them the stored files, the window the web pages. */
  readonly component_entities?: readonly ComponentEntity[];
  /**
   * What the source said of it. The window reads the `id`, `parent`, `end_turn` and `author` of chat messages, and
   * filters the `url` of bookmarks.
   */
  readonly original?: Readonly<Record<string, unknown>>;
  /** Facts from the importer. Others than these are for its own texts and reports. */
  readonly processed_data?: {
    /** The data source whose text format holds for this block, where it is not that of the import. */
    readonly parserDatasource?: string;
    /** "raw" when every character of this block counts. */
    readonly contentType?: string;
    /** Like the next three, by this the window knows what of a chat is reasoning, a tool's work or an attached file. */
    readonly blockType?: string;
    readonly message_type?: string | null | undefined;
    readonly toolName?: string;
    readonly fileName?: string;
    /** Of "user", the text is shown as it was typed. */
    readonly author_role?: string;
    readonly [fact: string]: unknown;
  };
  /** The window folds what should not be displayed. */
  readonly display_metadata?: { readonly shouldDisplay?: boolean; readonly [fact: string]: unknown };
  /**
   * What kind of text it is. Like `depth`, `gapBefore` and all that is not listed here, it comes from
   * `blockifyMarkdown`, and the window draws documents by it.
   */
  readonly blockType?: string;
  /** The markdown of a callout, a quotation or a paragraph of a mail with the formats that its content leaves out. */
  readonly rawContent?: string;
  /**
   * Of an entry: the name of the chosen file or folder that it came from, where several can make up one source. More of
   * them may hold it, or it is only known that one of these did.
   */
  readonly sourceFile?: string | readonly string[];
  /**
   * Where it was read, if that was not only in the source's own place ("") but also, say, in another profile of the browser.
   */
  readonly sourcePlaces?: readonly string[];
  /** What can't be read of what the block stands for: readers get a line about it below the block's text. */
  readonly unreadParts?: UnreadParts;
  /** Of a document: the one of the `DOCUMENT_VERSIONS` by which it was cut into texts. */
  readonly documentVersion?: number;
  /** Why that went wrong. */
  readonly documentFailure?: string;
  readonly [field: string]: unknown;
}
