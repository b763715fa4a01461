import { useEffect } from "react";
import { DataGridRendererChannel } from "../../../../../shared/channels/data-grid.ts";
import { ProjectEntity } from "../../../../../shared/channels/projects.ts";
import type { CacheInvalidation } from "../../../../../shared/data-grid/data-grid-requests.ts";
import { useStore } from "../../bridge/store.ts";
import { type PushedEvent, usePushed } from "../../bridge/use-pushed.ts";
import { useCommands } from "../../palette/commands.ts";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { explainProblem } from "../../problems/explain-problem.ts";
import { Problem } from "../../problems/problem.tsx";
import type { DocumentSession } from "./document-session.ts";
import { WritingSurface } from "./surface/writing-surface.tsx";

/** Marks the paragraph with the caret, or takes the mark back. */
export const INSTRUCTION_COMMAND = "Instruction for the assistant";

interface DocumentEditorProps {
  readonly session: DocumentSession;
  /** The document's name. */
  readonly name: string;
  readonly isNew: boolean;
}

export function DocumentEditor({ session, name, isNew }: DocumentEditorProps) {
  const { isLoaded, problem } = useStore(session.state);
  useEffect(() => session.open(), [session]);
  usePushed<PushedEvent<Partial<CacheInvalidation>>>(DataGridRendererChannel.INVALIDATE, ({ data }) => {
    if (data.entities?.includes(ProjectEntity.BLOCKS)) session.hearOfChange();
  });
  const marking = {
    id: "document-instruction",
    title: INSTRUCTION_COMMAND,
    group: "This project",
    run: () => session.toggleInstruction(),
  };
  useCommands(isLoaded && session.hasInstructions ? [marking] : []);
  if (!isLoaded) {
    return problem === undefined ? (
      <SkeletonLines />
    ) : (
      <Problem what={`“${name}” could not be read.`} error={problem} onRetry={session.refresh} />
    );
  }
  return (
    <>
      {problem !== undefined && (
        <p
          role="status"
          className="sticky top-0 z-10 mb-3 rounded-md bg-warning px-3 py-1.5 text-warning-foreground"
        >
          Not in your vault yet: {explainProblem(problem).reason} What you write is kept, and saved as soon as
          that works.
        </p>
      )}
      <WritingSurface session={session} label={name} isNew={isNew} />
    </>
  );
}
