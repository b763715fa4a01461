import type { CatalogModel } from "../../../../shared/models/catalog-model.ts";

/** Something that knows models which the user can pick. */
export interface CatalogSource {
  readonly label?: string;
  /** Its entries are checked afterwards: some stem from other programs. */
  enumerate(): Promise<readonly unknown[]>;
}

export interface CatalogDiagnostic {
  readonly severity: "error" | "warn";
  /** The source's label. */
  readonly source: string;
  readonly code: "source-failed" | "source-zeroed" | "invalid-model";
  readonly message: string;
}

export interface RawModelCatalog {
  readonly models: readonly CatalogModel[];
  readonly diagnostics: readonly CatalogDiagnostic[];
  /** Milliseconds since the epoch. */
  readonly generatedAt: number;
}
