import type { ImporterDescriptor } from "../../../../shared/datasources/datasource-descriptor.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../shared/datasources/datasources.ts";

/** What can read the exports of one service. */
export interface Importer extends Omit<ImporterDescriptor, "manifest"> {
  /** That of the kind of source. */
  readonly id: string;
  readonly name: string;
}

export const IMPORTERS: readonly Importer[] = IMPORTABLE_DATASOURCES.map(({ id, name, importer }) => {
  const { manifest: _, ...descriptor } = importer;
  return { ...descriptor, id, name };
});

export const findImporter = (kind: string | undefined): Importer | undefined =>
  IMPORTERS.find(({ id }) => id === kind);
