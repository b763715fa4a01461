import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import type { AgentEngineOptions } from "../engine/agent-engine-options.ts";
import { DerivedContextProvider } from "../memory/context/derived/derived-context-provider.ts";
import { ProductionMemoryRetrieval } from "../memory/context/retrieval/production-memory-retrieval.ts";
import { DurableMemoryStore } from "../memory/records/durable-memory-store.ts";

/** What the record of an answer tells about: how much the vault and the assistant's memory hold on its question. */
export function createContextSources(
  { dbInfra, contextService, threads }: VaultActionParts,
  memory: QueryConnection,
): Pick<AgentEngineOptions, "memoryRetrieval" | "derivedContextProvider"> {
  const projectService = findService(ServiceTokens.ProjectSubsystem)?.getService();
  const durableMemoryStore = new DurableMemoryStore(memory);
  return {
    memoryRetrieval: new ProductionMemoryRetrieval({ dbInfra, contextService, threads }),
    derivedContextProvider:
      projectService && new DerivedContextProvider({ projectService, durableMemoryStore }),
  };
}
