import { textOf } from "../../../../../shared/projects/document-revision.ts";
import { isInstruction } from "../../../../../shared/projects/is-instruction.ts";
import type { DocumentBlock } from "../../../../../shared/projects/project-documents.ts";
import { ImpossibleCallError } from "../../action-registry/impossible-call-error.ts";

/** Only a person changes what a project's assistant is told to follow. */
export function requireInstructions(
  before: readonly DocumentBlock[],
  after: readonly DocumentBlock[] = [],
): void {
  const kept = new Map(after.map((block) => [block.sourceUid, textOf(block)]));
  const changed = before
    .filter((block) => isInstruction(block.metadata) && kept.get(block.sourceUid) !== textOf(block))
    .map(({ sourceUid }) => sourceUid);
  if (changed.length === 0) return;
  throw new ImpossibleCallError(
    changed.length === 1
      ? `The paragraph ${changed[0]} is an instruction, which only the user can change. Leave it there as it is.`
      : `The paragraphs ${changed.join(", ")} are instructions, which only the user can change. Leave them there as they are.`,
  );
}
