import type { LeftOutSource } from "../../../../shared/context-packages/package-results.ts";
import type {
  SourceAccounting,
  SourceWarning,
} from "../../../../shared/context-packages/source-inventory.ts";

/** The text of an included source. */
export interface SelectedText {
  readonly blockId: number;
  readonly sourceType: "block";
  /** Empty where another one of the texts holds the same. */
  readonly content: string;
  /** Where the text begins otherwise, as a mail does with who sent it. */
  readonly title?: string;
  /** Who says it, or wrote the mail. For models, the vault's owner is "User". */
  readonly author?: string | undefined;
  /** By the clock of this computer. That of an appointment is when it begins. */
  readonly date?: string | undefined;
  readonly ctime: number | null;
  readonly mtime: number | null;
}

/** What a selection comes to. */
export interface ResolvedSourceSet {
  /**
   * Each source once as a `SourceInventoryItem`, in the order in which they were picked. There may be hundreds of
   * thousands, so that they stay encoded until a thread works with them.
   */
  readonly inventoryJson: string;
  readonly sourceAccounting: SourceAccounting;
  /** The texts of the first included sources, as many as were asked for. */
  readonly projectionSources: readonly SelectedText[];
  /** The first of the sources that are not included, and of those for whose texts there was no room. */
  readonly leftOut: readonly LeftOutSource[];
  readonly warnings: readonly SourceWarning[];
}
