import { useQuery } from "@tanstack/react-query";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { ask } from "../../bridge/ask.ts";
import { openResource } from "../../routing/open-resource.ts";
import { useLiveAnswer } from "../live/use-live-answers.ts";
import { type FoundEntry, listFoundEntries } from "./found-entries.ts";
import type { ToolCall } from "./group-parts.ts";
import { readCounts } from "./read-counts.ts";
import { readOutcome } from "./read-outcome.ts";

/** More is for no reader. */
const LONGEST_VALUE = 20_000;

/** What was asked of a tool, and what it gave back. */
export function ToolCallDetails({ call }: { readonly call: ToolCall }) {
  const { args, executionId, toolCallId } = call;
  const outcome = useOutcome(executionId, toolCallId);
  const counts = readCounts(outcome);
  const entries = counts ? undefined : listFoundEntries(outcome);
  return (
    <dl className="flex flex-col gap-2 py-1">
      <Value name="Asked" value={args} />
      {entries ? (
        <FoundEntries entries={entries} />
      ) : (
        outcome !== undefined && <Value name={counts ? "Counted" : "Got back"} value={counts ?? outcome} />
      )}
    </dl>
  );
}

/** The window remembers what it has seen, and asks for the rest. */
function useOutcome(executionId: string, toolCallId: string): unknown {
  const seen = useLiveAnswer(executionId)?.parts.find(
    (part) => part.kind === "tool_result" && part.toolCallId === toolCallId,
  );
  const { data: results } = useQuery({
    queryKey: ["tool-results", executionId],
    queryFn: () => ask(AgentIpcChannel.GET_TOOL_RESULTS, { executionId }),
    enabled: seen === undefined,
  });
  return readOutcome(seen?.kind === "tool_result" ? (seen.error ?? seen.result) : results?.[toolCallId]);
}

const FoundEntries = ({ entries }: { readonly entries: readonly FoundEntry[] }) => (
  <div>
    <dt className="text-xs font-medium text-text-tertiary">
      {entries.length > 0 ? "Found" : "Found nothing"}
    </dt>
    <dd>
      <ul className="-ml-2 mt-0.5 max-h-72 overflow-y-auto">
        {entries.map(({ blockId, title, excerpt }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: what was found never changes
          <li key={index}>
            <button
              type="button"
              onClick={() => void openResource(`kestrune://block/${blockId}`)}
              className="flex h-7 w-full items-center gap-2 rounded-md px-2 text-left hover:bg-surface-2"
            >
              <span className="max-w-[60%] shrink-0 truncate">{title}</span>
              <span className="min-w-0 truncate text-text-tertiary">{excerpt}</span>
            </button>
          </li>
        ))}
      </ul>
    </dd>
  </div>
);

const Value = ({ name, value }: { readonly name: string; readonly value: unknown }) => (
  <div>
    <dt className="text-xs font-medium text-text-tertiary">{name}</dt>
    <dd>
      <pre
        dir="auto"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached with the keyboard
        tabIndex={0}
        className="mt-1 max-h-72 overflow-auto rounded-md bg-surface-1 px-3 py-2 text-xs wrap-anywhere whitespace-pre-wrap select-text"
      >
        {writeValue(value)}
      </pre>
    </dd>
  </div>
);

/** "query: ferry" for what has simple fields, and else as programs write it. */
function writeValue(value: unknown): string {
  const text =
    typeof value === "string" ? value : (writeFields(value) ?? JSON.stringify(value, null, 2) ?? "");
  return text.length > LONGEST_VALUE ? `${text.slice(0, LONGEST_VALUE)}…` : text || "Nothing";
}

function writeFields(value: unknown): string | undefined {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return undefined;
  const fields = Object.entries(value);
  if (fields.some(([, field]) => typeof field === "object" && field !== null)) return undefined;
  return fields.map(([name, field]) => `${name}: ${field}`).join("\n");
}
