import { parseProjectAgentId } from "../../database/context/project-agent-id.ts";

/** What the agent of a project may see and call: actions that keep to its project's datastores and files. */
export const PROJECT_AGENT_TOOL_ALLOWLIST_SET: ReadonlySet<string> = new Set([
  "action.list",
  "action.work.cancel",
  "action.work.get",
  "action.work.list",
  "agent.introspect.invocation",
  "agent.introspect.run.receipt",
  "agent.threadArtifacts.list",
  "attach.block",
  "block.hydrate.content",
  "block.hydrate.context",
  "block.hydrate.meaning",
  "block.hydrate.provenance",
  "block.hydrate.resources",
  "block.resolveFile",
  "collection.list",
  "collection.listProjectsForCollection",
  "collection.read",
  "collection.resolve",
  "fs.workspace.delete",
  "fs.workspace.edit",
  "fs.workspace.history",
  "fs.workspace.list",
  "fs.workspace.move",
  "fs.workspace.read",
  "fs.workspace.write",
  "graph.read.explainEdge",
  "graph.read.findNode",
  "graph.read.findNodes",
  "graph.read.neighborhood",
  "graph.read.shortestPath",
  "graph.read.traverse",
  "navigation.blockDetails",
  "project.inspectBoundary",
  "project.listScopeRules",
  "resource.resolveBytes",
  "vault.aggregate.dimension",
  "vault.aggregate.temporal",
  "vault.getDocument",
  "vault.query.count",
  "vault.query.filter",
  "vault.search.lexical",
]);

/** Tells which actions an agent is limited to. Agents outside projects are not. */
export function projectAgentActionFilter(agentId: string): ((actionId: string) => boolean) | undefined {
  return parseProjectAgentId(agentId) && ((actionId) => PROJECT_AGENT_TOOL_ALLOWLIST_SET.has(actionId));
}
