import type { ImportableDatasource } from "../../../../../../shared/datasources/datasource-descriptor.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../../../shared/datasources/datasources.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { DATASOURCE_ALIASES } from "../../shared/datasource-aliases.ts";
import { namesToArchive } from "../../shared/source-archive-files.ts";
import type { TransformationMetadata } from "../transformation-stage.ts";

interface ChosenFiles {
  readonly names: ReadonlySet<string>;
  /** What their names may end with. */
  readonly types: ImportableDatasource["importer"]["supportedTypes"];
}

/** Of an update that may be made from only some of the files that its source has come from. */
export function findChosenFiles(context: PipelineContext): ChosenFiles | undefined {
  const id = DATASOURCE_ALIASES.get(context.input.datasourceName);
  const importer = IMPORTABLE_DATASOURCES.find((datasource) => datasource.id === id)?.importer;
  const archive = context.getStageMetadata<TransformationMetadata>("transformation")?.sourceArchive;
  if (!importer?.isInParts || !archive || context.refs.eventType !== "update") return undefined;
  return { names: new Set(namesToArchive(archive)), types: importer.supportedTypes };
}
