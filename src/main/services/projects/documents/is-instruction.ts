import { INSTRUCTION_SUBTYPE } from "../../../../../shared/projects/instruction-subtype.ts";
import type { DocumentBlock } from "../../../../../shared/projects/project-documents.ts";
import { isRecord } from "../../../../../shared/values.ts";
import { EntityType } from "../../../features/import-v2/shared/vocabulary/entity-type.ts";

/** Whether a paragraph with this metadata is for the project's assistant to follow. */
export function isInstruction(metadata: DocumentBlock["metadata"]): boolean {
  const entity = metadata?.entity;
  return isRecord(entity) && entity.type === EntityType.Note && entity.subtype === INSTRUCTION_SUBTYPE;
}
