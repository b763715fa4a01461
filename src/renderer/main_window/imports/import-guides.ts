/*
 * Maps importer ids to their guides once, when the module loads, so that a lookup by an importer's
 * id needs no search.
 */
import { IMPORTABLE_DATASOURCES } from "../../../../shared/datasources/datasources.ts";
import type { ImportGuide } from "../../../../shared/datasources/import-guide.ts";
import type { Importer } from "./importers.ts";

const GUIDES: ReadonlyMap<string, ImportGuide> = new Map(
  IMPORTABLE_DATASOURCES.map(({ id, importer }) => [id, importer.guide]),
);

/** Whatever can be imported has one. */
export const guideOf = ({ id }: Importer): ImportGuide => GUIDES.get(id)!;
