import type {
  SourceAccounting,
  SourceInventoryItem,
  SourceWarning,
} from "../../../../shared/context-packages/source-inventory.ts";

/** The text of an included source. */
export interface SelectedText {
  readonly blockId: number;
  readonly sourceType: "block";
  readonly content: string;
  readonly ctime: number | null;
  readonly mtime: number | null;
}

/** What a selection comes to. */
export interface ResolvedSourceSet {
  /** Each source once, in the order in which they were picked. */
  readonly sourceInventory: readonly SourceInventoryItem[];
  readonly sourceAccounting: SourceAccounting;
  /** The texts of the first included sources, as many as were asked for. */
  readonly projectionSources: readonly SelectedText[];
  readonly warnings: readonly SourceWarning[];
}
