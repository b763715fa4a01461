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
  /** Where the text begins otherwise, such as with who says it. */
  readonly title?: string;
  /** When an appointment begins, by the clock of this computer. */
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
