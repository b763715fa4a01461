import type { ImportableDatasource } from "../../../../../../shared/datasources/datasource-descriptor.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../../../shared/datasources/datasources.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { DATASOURCE_ALIASES } from "../../shared/datasource-aliases.ts";

interface ReadFiles {
  readonly names: ReadonlySet<string>;
  /** What their names may end with. */
  readonly types: ImportableDatasource["importer"]["supportedTypes"];
}

const SELECT_READ = `
  SELECT name FROM source_part AS part WHERE kind = 'file' AND state = 'read'
    AND NOT EXISTS (SELECT 1 FROM source_part WHERE name = part.name AND kind = 'file' AND state <> 'read')`;

/** The chosen files that were read to their end. Nothing where the importer doesn't tell its parts by files. */
export function findReadFiles({ tempDb, refs, input }: PipelineContext): ReadFiles | undefined {
  if (
    refs.eventType !== "update" ||
    !tempDb.get("SELECT 1 FROM source_part WHERE kind = 'file' AND state = 'read' LIMIT 1")
  ) {
    return undefined;
  }
  const names = tempDb.all<{ name: string }>(SELECT_READ).map(({ name }) => name);
  const id = DATASOURCE_ALIASES.get(input.datasourceName);
  const datasource = IMPORTABLE_DATASOURCES.find((each) => each.id === id);
  return { names: new Set(names), types: datasource?.importer.supportedTypes ?? [] };
}
