/*
 * Shows one agent as a link to its editor, with its model, its tools and whether it has unsaved
 * changes. The agent and the models come from the page around it, the unsaved changes from the
 * store of drafts that the editor writes to. The row changes nothing itself.
 */
import { ChevronRight } from "lucide-react";
import type { AgentSettings } from "../../../../../shared/agent/agent-settings.ts";
import type { CatalogModel } from "../../../../../shared/models/catalog-model.ts";
import { useStore } from "../../bridge/store.ts";
import { countOf } from "../../formats/numbers.ts";
import { findModel, nameModel } from "../../models/model-id.ts";
import { Badge } from "../../primitives/badge.tsx";
import { hrefTo } from "../../routing/route.ts";
import { agentDrafts } from "./agent-draft.ts";
import { chosenTools } from "./tool-lists.ts";

/**
 * Undefined means no badge. The type asks for an entry for each kind, so a new kind doesn't
 * compile until it is decided here.
 */
const KINDS: Readonly<Record<AgentSettings["kind"], string | undefined>> = {
  default: "Default",
  project: "Of a project",
  connection: "Of a connection",
  own: undefined,
};

interface AgentRowProps {
  readonly agent: AgentSettings;
  /**
   * Undefined until the catalog is there, which is not the same as an empty list.
   */
  readonly models: readonly CatalogModel[] | undefined;
}

/** One agent, and the way to its settings. */
export function AgentRow({ agent, models }: AgentRowProps) {
  const { id, name, kind, model } = agent;
  // The drafts are kept by agent id, the same key that the editor uses for an existing agent.
  const isChanged = useStore(agentDrafts)[id] !== undefined;
  // Without a list the row says "All tools". An empty list still counts as a list, so its length
  // is shown.
  const tools = chosenTools(agent);
  // What the others reach is decided by where they belong.
  const isFree = kind === "default" || kind === "own";
  const modelName = model === null ? "The default model" : nameModel(models ?? [], model);
  // Says so only once the models are known: with models undefined this is false, with an empty
  // list it is true for every agent that names a model.
  const isOut = model !== null && models !== undefined && !findModel(models, model);
  return (
    <div>
      <a
        href={hrefTo(`/settings/assistant/${encodeURIComponent(id)}`)}
        className="-mx-2 -my-2 flex items-center gap-3 rounded-md px-2 py-2 transition-colors hover:bg-surface-2"
      >
        <span className="min-w-0 flex-1">
          <span className="flex flex-wrap items-center gap-2 font-medium">
            <span dir="auto" className="min-w-0 break-words">
              {name}
            </span>
            {KINDS[kind] && <Badge>{KINDS[kind]}</Badge>}
            {isChanged && <Badge tone="warning">Not saved yet</Badge>}
          </span>
          <span className="mt-0.5 block break-words text-text-tertiary">
            {modelName}
            {isOut && " (can’t be reached now)"}
            {isFree && ` · ${tools ? countOf(tools.length, "tool") : "All tools"}`}
          </span>
        </span>
        <ChevronRight aria-hidden className="size-4 shrink-0 text-text-tertiary" />
      </a>
    </div>
  );
}
