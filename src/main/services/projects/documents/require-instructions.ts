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
  for (const block of before) {
    const { sourceUid, metadata } = block;
    if (!isInstruction(metadata) || kept.get(sourceUid) === textOf(block)) continue;
    throw new ImpossibleCallError(
      `The paragraph ${sourceUid} is an instruction, which only the user can change. Leave it there as it is.`,
    );
  }
}
