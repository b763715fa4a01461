import { useQuery } from "@tanstack/react-query";
import type { AgentSettings } from "../../../../../shared/agent/agent-settings.ts";
import type { SpendingShare } from "../../../../../shared/agent/spending.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import type { CatalogModel } from "../../../../../shared/models/catalog-model.ts";
import { ask } from "../../bridge/ask.ts";
import { countOf, formatDollars } from "../../formats/numbers.ts";
import { nameModel } from "../../models/model-id.ts";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { SettingGroup, SettingRow } from "../setting-list.tsx";
import { describeCost, describeModelCost } from "./describe-cost.ts";
import { SpendingLimit } from "./spending-limit.tsx";

interface SpendingSettingsProps {
  readonly agents: readonly AgentSettings[] | undefined;
  readonly models: readonly CatalogModel[] | undefined;
}

/** What the models have cost, by whom, and how much they may cost. */
export function SpendingSettings({ agents = [], models = [] }: SpendingSettingsProps) {
  const { data, error, refetch } = useQuery({
    queryKey: ["spending"],
    queryFn: () => ask(AgentIpcChannel.GET_SPENDING),
    staleTime: 0,
  });
  const nameAgent = (id: string) => agents.find((agent) => agent.id === id)?.name ?? "An agent that is gone";
  return (
    <SettingGroup
      title="Spending"
      description="What models on the internet have cost, estimated from their prices. Your bill may differ a little. Models on this computer cost nothing."
    >
      {error && <Problem what="What was spent could not be read." error={error} onRetry={refetch} />}
      {!data && !error && <SkeletonLines />}
      {data && (
        <div>
          <dl className="flex flex-wrap gap-x-12 gap-y-3">
            <Total name="Today" costUsd={data.todayUsd} />
            <Total name="This month" costUsd={data.monthUsd} />
          </dl>
          {data.byModel.length > 0 && (
            <div className="mt-5 grid gap-x-10 gap-y-5 sm:grid-cols-2">
              <Shares
                title="This month, by model"
                shares={data.byModel.map(({ provider, model, ...share }) => ({
                  ...share,
                  id: `${provider}/${model}`,
                  name: nameModel(models, `${provider}/${model}`),
                  cost: describeModelCost({ provider, model, costUsd: share.costUsd }),
                }))}
              />
              <Shares
                title="This month, by agent"
                shares={data.byActor.map(({ actorType, actorId, ...share }) => ({
                  ...share,
                  id: `${actorType} ${actorId}`,
                  cost: describeCost(share.costUsd),
                  name: actorType === "agent" ? nameAgent(actorId) : "You",
                }))}
              />
            </div>
          )}
        </div>
      )}
      <SettingRow
        label="Most for one day"
        hint="When it is reached, the assistant stops until tomorrow. Models on this computer go on."
      >
        <SpendingLimit name="dailyMaxUsd" label="Most for one day, in dollars" />
      </SettingRow>
      <SettingRow
        label="Most for one answer"
        hint="An answer that reaches it stops, and can go on if you say so."
      >
        <SpendingLimit name="maxCostUsd" label="Most for one answer, in dollars" />
      </SettingRow>
    </SettingGroup>
  );
}

const Total = ({ name, costUsd }: { readonly name: string; readonly costUsd: number }) => (
  <div>
    <dt className="text-text-tertiary">{name}</dt>
    <dd className="text-xl font-semibold tabular-nums">{formatDollars(costUsd)}</dd>
  </div>
);

interface NamedShare extends Pick<SpendingShare, "totalTokens"> {
  readonly id: string;
  readonly name: string;
  readonly cost: string;
}

interface SharesProps {
  readonly title: string;
  readonly shares: readonly NamedShare[];
}

const Shares = ({ title, shares }: SharesProps) => (
  <section aria-label={title} className="min-w-0">
    <h4 className="mb-1.5 text-xs font-medium text-text-tertiary">{title}</h4>
    <ul className="flex max-h-48 flex-col gap-1 overflow-y-auto">
      {shares.map(({ id, name, cost, totalTokens }) => (
        <li key={id} title={countOf(totalTokens, "token")} className="flex flex-wrap justify-between gap-x-4">
          <span dir="auto" className="max-w-full truncate">
            {name}
          </span>
          <span className="ml-auto text-text-secondary tabular-nums">{cost}</span>
        </li>
      ))}
    </ul>
  </section>
);
