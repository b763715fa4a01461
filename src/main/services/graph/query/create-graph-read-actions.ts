import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import { recordOf } from "../../../../../shared/values.ts";
import type { ActionDefinition, ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import { listForModels } from "../../vault-query/tool-results/list-for-models.ts";
import { projectEscapedResult } from "../../vault-query/tool-results/project-escaped-result.ts";
import type { AnswerForModels } from "../../vault-query/tool-results/projected-tool-result.ts";
import type { GraphQuery } from "./graph-query.ts";
import { DEFAULT_PAGE_SIZE, MAX_HOPS } from "./graph-questions.ts";
import {
  EdgeExplanationSchema,
  GraphNodeSchema,
  GraphPathSchema,
  type GraphSubgraph,
  GraphSubgraphSchema,
} from "./graph-records.ts";
import { toSizeClass } from "./to-size-class.ts";

/** How much was read, for auditing. */
export interface GraphReadEvent {
  readonly actionId: string;
  readonly vaultId: string;
  readonly resultBucket: ReturnType<typeof toSizeClass>;
  readonly truncated: boolean;
  readonly durationMs: number;
}

export interface GraphReadHost {
  /** Whether nothing is added to the graphs. */
  readonly isSwitchedOff: boolean;
  getGraphQuery(vaultId: string): GraphQuery;
  publishGraphReadEvent(payload: GraphReadEvent): void;
}

interface GraphRead<Answer> {
  readonly actionId: string;
  readonly answerWithoutVault: Answer;
  ask(graph: GraphQuery): Promise<Answer>;
  count(answer: Answer): number;
}

const COMMON = {
  ...MCP_READ_PRESET,
  domain: "graph",
  vaultScoped: true,
  idempotent: true,
  dataScope: { kind: "custom" },
} as const;

const NEEDS_SCOPE = { scopePolicy: { requiredOnMcp: true, requiredOnAgentActor: true } } as const;

const MAX_RESULTS = 1000;
const MAX_LIST_LENGTH = 100;

const TextSchema = z.string().min(1).max(1000);
const EntityIdSchema = TextSchema.describe("The id of an entity, as the other graph actions answer it");
const KindSchema = TextSchema.describe('What an entity is, such as "Person"');
const RelationKindSchema = TextSchema.describe('How two entities are related, such as "WRITTEN_BY"');
const LimitSchema = z.int().min(1).max(MAX_RESULTS).optional();
const HopsSchema = z.int().min(1).describe(`How many relations to follow; no more than ${MAX_HOPS} count`);
const ScopeSchema = z
  .object({ datastoreIds: z.array(z.string().max(20)).max(MAX_RESULTS) })
  .optional()
  .describe("The ids of the datastores to go by, as decimal strings. Agents have to name them");

const NO_SUBGRAPH: GraphSubgraph = { nodes: [], edges: [], truncated: false };

/** Lets callers ask the entity graph of their active vault. */
export function createGraphReadActions(host: GraphReadHost): ActionDefinition[] {
  return [
    defineAction({
      ...COMMON,
      id: "graph.read.findNode",
      name: "Find Graph Node",
      description:
        "Look up an entity, such as a person or a topic, of the active vault's entity graph by its id",
      forPeople: {
        name: "Look up a person, place or topic",
        purpose: "Read what Kestrune has gathered of somebody or something that your entries name",
      },
      tags: ["graph", "read", "lookup"],
      inputSchema: z.object({ id: EntityIdSchema }),
      outputSchema: GraphNodeSchema.nullable(),
      execute: ({ id }, invocation) =>
        read(host, invocation, {
          actionId: "graph.read.findNode",
          answerWithoutVault: null,
          ask: (graph) => graph.findNode(id, invocation),
          count: countOne,
        }),
    }),
    defineAction({
      ...COMMON,
      ...NEEDS_SCOPE,
      id: "graph.read.findNodes",
      name: "Find Graph Nodes by Kind",
      description:
        "List the entities of one kind in the active vault's entity graph, those first that were seen last. Start here to find the ids that the other graph actions need",
      forPeople: { name: "List people, places or topics", purpose: "List who and what your entries name" },
      tags: ["graph", "read", "search"],
      isQuery: true,
      inputSchema: z.object({
        kind: KindSchema,
        filter: z
          .object({
            canonicalKey: z.string().max(1000).optional(),
            label: z.string().max(1000).optional().describe("How the entity's label begins"),
            limit: LimitSchema,
            offset: z.int().min(0).optional(),
          })
          .optional(),
        scope: ScopeSchema,
      }),
      outputSchema: z.object({ nodes: z.array(GraphNodeSchema), truncated: z.boolean() }),
      forModels: listForModels("graph.read.findNodes", "a higher filter.offset"),
      execute: ({ kind, filter, scope }, invocation) =>
        read(host, invocation, {
          actionId: "graph.read.findNodes",
          answerWithoutVault: { nodes: [], truncated: false },
          ask: async (graph) => {
            const nodes = await graph.findNodesByKind(kind, filter, invocation, scope);
            return { nodes, truncated: nodes.length === (filter?.limit ?? DEFAULT_PAGE_SIZE) };
          },
          count: ({ nodes }) => nodes.length,
        }),
    }),
    defineAction({
      ...COMMON,
      ...NEEDS_SCOPE,
      id: "graph.read.neighborhood",
      name: "Graph Neighborhood",
      description:
        "Show what surrounds an entity in the active vault's entity graph: the entities within some steps, and how they are related",
      forPeople: {
        name: "See what something is related to",
        purpose: "List the people, places, files and topics that have to do with one of them",
      },
      tags: ["graph", "read", "traverse"],
      isQuery: true,
      inputSchema: z.object({
        seed: EntityIdSchema,
        maxHops: HopsSchema,
        limit: LimitSchema.describe("How many relations to return"),
        edgeKinds: z.array(RelationKindSchema).max(MAX_LIST_LENGTH).optional(),
        nodeKinds: z.array(KindSchema).max(MAX_LIST_LENGTH).optional(),
        scope: ScopeSchema,
      }),
      outputSchema: GraphSubgraphSchema,
      forModels: listForModels(
        "graph.read.neighborhood",
        "a higher limit, or one of the edgeKinds at a time",
      ),
      execute: ({ seed, ...options }, invocation) =>
        read(host, invocation, {
          actionId: "graph.read.neighborhood",
          answerWithoutVault: NO_SUBGRAPH,
          ask: (graph) => graph.neighborhood(seed, options, invocation),
          count: countEdges,
        }),
    }),
    defineAction({
      ...COMMON,
      ...NEEDS_SCOPE,
      id: "graph.read.traverse",
      name: "Graph Traverse",
      description:
        "List the relations of one kind that begin or end at entities of one kind in the active vault's entity graph",
      forPeople: {
        name: "List relations of one kind",
        purpose: "List relations such as who wrote which document",
      },
      tags: ["graph", "read", "pattern"],
      isQuery: true,
      inputSchema: z.object({
        pattern: z.object({
          startKind: KindSchema,
          steps: z
            .array(z.object({ direction: z.enum(["out", "in"]), edgeKind: RelationKindSchema }))
            .max(MAX_LIST_LENGTH)
            .describe("Only the first step is followed. Without any, the entities themselves are listed"),
          maxResults: LimitSchema,
          scope: ScopeSchema,
        }),
        scope: ScopeSchema,
      }),
      outputSchema: GraphSubgraphSchema,
      forModels: listForModels("graph.read.traverse", "a higher maxResults, or one datastore at a time"),
      execute: ({ pattern, scope = pattern.scope }, invocation) =>
        read(host, invocation, {
          actionId: "graph.read.traverse",
          answerWithoutVault: NO_SUBGRAPH,
          ask: (graph) => graph.traverse({ ...pattern, scope }, invocation),
          count: countEdges,
        }),
    }),
    defineAction({
      ...COMMON,
      ...NEEDS_SCOPE,
      id: "graph.read.shortestPath",
      name: "Graph Shortest Path",
      description:
        "Find out over which entities two entities of the active vault's entity graph are connected",
      forPeople: {
        name: "See how two things are connected",
        purpose: "Find out over whom or what two people, places, files or topics are connected",
      },
      tags: ["graph", "read", "path"],
      isQuery: true,
      inputSchema: z.object({
        from: EntityIdSchema,
        to: EntityIdSchema,
        maxHops: HopsSchema.optional(),
        scope: ScopeSchema,
      }),
      outputSchema: GraphPathSchema.nullable(),
      execute: ({ from, to, ...options }, invocation) =>
        read(host, invocation, {
          actionId: "graph.read.shortestPath",
          answerWithoutVault: null,
          ask: (graph) => graph.shortestPath(from, to, options, invocation),
          count: countOne,
        }),
    }),
    defineAction({
      ...COMMON,
      id: "graph.read.explainEdge",
      name: "Explain Graph Edge",
      description:
        "Name the blocks that say that two entities of the active vault's entity graph are related, and what has read it from them",
      forPeople: {
        name: "See which entries relate two things",
        purpose: "Find the entries that say that two people, places, files or topics are related",
      },
      tags: ["graph", "read", "explain"],
      inputSchema: z.object({
        edgeId: TextSchema.describe("The id of a relation, as the other graph actions answer it"),
        scope: ScopeSchema,
      }),
      outputSchema: EdgeExplanationSchema.nullable(),
      execute: ({ edgeId, scope }, invocation) =>
        read(host, invocation, {
          actionId: "graph.read.explainEdge",
          answerWithoutVault: null,
          ask: (graph) => graph.explainEdge(edgeId, invocation, { scope }),
          count: countOne,
        }),
    }),
  ].map((action) => explainEmptiness(action, host));
}

const SWITCHED_OFF = "The entity graph is switched off, so this doesn’t tell who is in the vault.";

/** Models would take it for news of the vault that nobody gathers anything from there. */
function explainEmptiness(action: ActionDefinition, host: GraphReadHost): ActionDefinition {
  const { forModels } = action;
  const project: AnswerForModels["project"] = (result, hasTool) => {
    const { nodes } = recordOf(result);
    const isEmpty = result === null || (Array.isArray(nodes) && nodes.length === 0);
    return host.isSwitchedOff && isEmpty
      ? projectEscapedResult({ ...recordOf(result), limitation: SWITCHED_OFF })
      : forModels?.project(result, hasTool);
  };
  return { ...action, forModels: { ...forModels, project } };
}

async function read<Answer extends object | null>(
  host: GraphReadHost,
  { ctx }: ActionInvocationContext,
  { actionId, answerWithoutVault, ask, count }: GraphRead<Answer>,
): Promise<Answer> {
  const { activeVaultId: vaultId } = ctx.environment;
  if (!vaultId) return answerWithoutVault;
  const startedAt = performance.now();
  const answer = await ask(host.getGraphQuery(vaultId));
  host.publishGraphReadEvent({
    actionId,
    vaultId,
    resultBucket: toSizeClass(count(answer)),
    truncated: answer !== null && "truncated" in answer && answer.truncated === true,
    durationMs: Math.round(performance.now() - startedAt),
  });
  return answer;
}

const countOne = (answer: object | null): number => (answer === null ? 0 : 1);
const countEdges = ({ edges }: GraphSubgraph): number => edges.length;
