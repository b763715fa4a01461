/*
 * Builds the workflows once for a given provider manager, each under its id. The vault databases
 * are looked up at once, so their absence throws here and not during a run. The project subsystem
 * is looked up anew at each call of findProjects and may be undefined, which the workflow has to
 * accept.
 */
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";
import { openExpenses } from "../usage/open-expenses.ts";
import {
  createKnowledgeQueryWorkflow,
  KNOWLEDGE_QUERY_WORKFLOW_ID,
} from "./knowledge-query/create-knowledge-query-workflow.ts";
import type { Workflow } from "./workflow-registry.ts";

/** All that there are, over the application's own services. */
export function createWorkflows(providers: ProviderManager): Readonly<Record<string, Workflow>> {
  return {
    [KNOWLEDGE_QUERY_WORKFLOW_ID]: createKnowledgeQueryWorkflow({
      providers,
      vaults: findDatabases(),
      expenses: openExpenses(createSystemDatabaseAPI()),
      findProjects: () => findService(ServiceTokens.ProjectSubsystem)?.getService(),
    }),
  };
}

function findDatabases() {
  const databases = findService(ServiceTokens.DatabaseInfra);
  if (!databases) throw new Error("The databases are not available");
  return databases;
}
