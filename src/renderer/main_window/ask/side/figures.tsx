/*
 * Shows what a conversation has used: money, time, tools, and what was read for the latest answer.
 * Figures loads one set of numbers for the thread and gives each section its share, except for
 * OfSubscription, which adds up the thread's artifacts by itself. A section stays away when the
 * number it rests on is zero. Rows, Row and Tokens give the sections a common look.
 */
import type { ReactNode } from "react";
import type { ThreadContextBudget } from "../../../../../shared/observability/thread-context-budget.ts";
import type {
  ThreadDashboard,
  ThreadLatencyMetrics,
  ThreadToolMetrics,
  ToolUsageEntry,
} from "../../../../../shared/observability/thread-dashboard.ts";
import { useTools } from "../../agents/use-tools.ts";
import { formatCount, formatDollars, formatShare } from "../../formats/numbers.ts";
import { formatDuration } from "../../formats/times.ts";
import { nameModel } from "../../models/model-id.ts";
import { useModelCatalog } from "../../models/use-model-catalog.ts";
import { Progress } from "../../primitives/progress.tsx";
import { describeStep } from "../transcript/describe-step.ts";
import { isOfSubscription, sumUsage } from "../transcript/sum-usage.ts";
import { useArtifacts } from "../transcript/use-artifacts.ts";
import { listParts } from "./list-parts.ts";
import { SideSection } from "./side-section.tsx";
import { useFigures } from "./use-figures.ts";

/** What a conversation has cost, how long its answers take, and what went into them. */
export function Figures({ threadId }: { readonly threadId: string }) {
  const { data: figures } = useFigures(threadId);
  // Until the figures have come, or while no call to a model has been counted, there is nothing to
  // show. Past this line the sections can take the figures as given.
  if (!figures || figures.quickStats.llmCallCount === 0) return null;
  const { latency, tools, contextBudget } = figures;
  return (
    <>
      <Cost figures={figures} />
      <OfSubscription threadId={threadId} />
      {latency.avgTraceDurationMs > 0 && <Speed latency={latency} />}
      {tools.totalToolCalls > 0 && <ToolUse tools={tools} />}
      {contextBudget && <Context budget={contextBudget} />}
    </>
  );
}

/**
 * Whether it shows depends on tokens and not on dollars, so a conversation that used a model at no
 * estimated cost still appears, with "Nothing" as its price. The list by model needs at least two
 * of them, as a single one would only repeat the total. A model without a cost shows its tokens
 * instead.
 */
function Cost({ figures: { tokens, models } }: { readonly figures: ThreadDashboard }) {
  const { data: catalog } = useModelCatalog();
  const { estimatedCostUsd, totalInputTokens, totalOutputTokens, totalTokens } = tokens;
  if (totalTokens === 0) return null;
  return (
    <SideSection title="Cost so far">
      <p className="tabular-nums first-letter:uppercase">
        {estimatedCostUsd > 0 ? formatDollars(estimatedCostUsd) : "Nothing"}
      </p>
      <Tokens read={totalInputTokens} written={totalOutputTokens} />
      {models.modelBreakdown.length > 1 && (
        <Rows>
          {models.modelBreakdown.map(({ model, provider, totalTokens, estimatedCostUsd: costUsd }) => (
            <Row
              key={`${provider} ${model}`}
              name={nameModel(catalog?.models ?? [], `${provider}/${model}`)}
              value={costUsd > 0 ? formatDollars(costUsd) : `${formatCount(totalTokens)} tokens`}
            />
          ))}
        </Rows>
      )}
    </SideSection>
  );
}

/** What assistants outside tell that their answers would cost. */
function OfSubscription({ threadId }: { readonly threadId: string }) {
  const { data: artifacts = [] } = useArtifacts(threadId);
  const { costUsd, readTokens, writtenTokens } = sumUsage(artifacts.filter(isOfSubscription));
  // The cost decides here, so tokens without a cost don't bring up the section.
  if (costUsd === 0) return null;
  return (
    <SideSection title="Taken from your subscription">
      <p className="tabular-nums first-letter:uppercase">{formatDollars(costUsd)}</p>
      <Tokens read={readTokens} written={writtenTokens} />
    </SideSection>
  );
}

const Tokens = ({ read, written }: { readonly read: number; readonly written: number }) => (
  <p className="text-text-tertiary tabular-nums">
    {formatCount(read)} tokens read, {formatCount(written)} written
  </p>
);

function Speed({ latency }: { readonly latency: ThreadLatencyMetrics }) {
  // The two times are percentages of the whole, not milliseconds. With 70 for the model and 45 for
  // tools, the tools are held to 100 - 70 = 30, so that the two never add up to more than the
  // whole. With 100 for the model nothing is left, and the words about tools are dropped.
  const { avgTraceDurationMs, timeInModelGeneration, timeInToolExecution } = latency;
  // Tools that work side by side take more time together than has passed.
  const passedInTools = Math.min(timeInToolExecution, 100 - timeInModelGeneration);
  return (
    <SideSection title="Time for an answer">
      <p className="tabular-nums first-letter:uppercase">{formatDuration(avgTraceDurationMs)} on average</p>
      <p className="text-text-tertiary tabular-nums">
        {formatShare(timeInModelGeneration / 100)} for the model
        {passedInTools > 0 && `, ${formatShare(passedInTools / 100)} for its tools`}
      </p>
    </SideSection>
  );
}

function ToolUse({ tools: { toolCalls } }: { readonly tools: ThreadToolMetrics }) {
  // Needed only to name the tools. Each row stands for all calls of a tool, so describeStep gets
  // empty args rather than those of a single call.
  const { data: tools = [] } = useTools();
  return (
    <SideSection title="Tools it used">
      <Rows>
        {toolCalls.map((use) => (
          <Row
            key={use.toolId}
            name={describeStep({ toolName: use.toolId, args: {} }, tools).name}
            value={describeUse(use)}
          />
        ))}
      </Rows>
    </SideSection>
  );
}

/** "5×, 1 not allowed, 2 didn’t work". */
function describeUse({ callCount, successRate, notAllowedCount }: ToolUsageEntry): string {
  // Calls that weren't allowed count as unsuccessful in successRate, so they are taken off again.
  // With 5 calls at 40 percent, 5 × 0.6 gives 3 without success; 1 not allowed leaves 2 that
  // didn't work. Rounding makes up for a rate that was itself rounded: 3 calls at 66.7 percent
  // give 0.999, which counts as 1.
  const failedCount = Math.round(callCount * (1 - successRate / 100)) - notAllowedCount;
  return [
    `${formatCount(callCount)}×`,
    ...(notAllowedCount > 0 ? [`${formatCount(notAllowedCount)} not allowed`] : []),
    ...(failedCount > 0 ? [`${formatCount(failedCount)} didn’t work`] : []),
  ].join(", ");
}

function Context({ budget }: { readonly budget: ThreadContextBudget }) {
  const { totalTokens } = budget.estimated;
  // The limit and the bar show only while the total keeps to it. 6000 of 8000 tokens fill the bar
  // to 75, and 8000 fill it to 100; 9000 show as a bare count, without a bar. The total isn't zero
  // past the next check, so a limit that holds it can't be zero either, and the division for the
  // bar has a divisor.
  const { inputBudget } = budget.allocation;
  if (totalTokens === 0) return null;
  // Where there is little room for both, what is read takes some of the answer's.
  const isWithinLimit = totalTokens <= inputBudget;
  return (
    <SideSection title="Read for the latest answer">
      <p className="tabular-nums">
        {formatCount(totalTokens)} {isWithinLimit && `of at most ${formatCount(inputBudget)} `}tokens
      </p>
      {isWithinLimit && (
        <Progress
          label="How much of what the model can read at once"
          value={(totalTokens / inputBudget) * 100}
          className="mt-2"
        />
      )}
      <Rows>
        {listParts(budget).map(([name, tokens]) => (
          <Row key={name} name={name} value={formatCount(tokens)} />
        ))}
      </Rows>
    </SideSection>
  );
}

/**
 * A dl may hold its dt and dd pairs in div elements, which is what Row gives it.
 */
const Rows = ({ children }: { readonly children: ReactNode }) => (
  <dl className="flex flex-col gap-1 not-first:mt-2">{children}</dl>
);

/**
 * A long name is cut short, so its title holds it in full; the value keeps its width.
 */
const Row = ({ name, value }: { readonly name: string; readonly value: string }) => (
  <div className="flex justify-between gap-4">
    <dt className="min-w-0 truncate" title={name}>
      {name}
    </dt>
    <dd className="shrink-0 text-text-tertiary tabular-nums">{value}</dd>
  </div>
);
