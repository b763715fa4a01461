/*
 * Chooses a provider for vectors from the environment's selection, wraps it in an infrastructure
 * with the event bus and binds that. LanceDB is taken without a trial, while sqlite-vec must first
 * prove that its extension loads. If it does not, the embedding channels get fallback answers and
 * the function returns without a binding, which callers have to check for. Errors from the
 * selection or the creation are not caught here.
 */
import Database from "better-sqlite3";
import type { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { ConnectionManager } from "../../database/connection/connection-manager.ts";
import { verifySqliteVec } from "../../database/connection/verify-sqlite-vec.ts";
import { createVectorProvider } from "../../services/vectors/create-vector-provider.ts";
import { createVectorInfrastructure } from "../../services/vectors/vector-infrastructure.ts";
import { resolveVectorProviderSelection } from "../../services/vectors/vector-provider-selection.ts";
import { registerEmbeddingFallbackHandlers } from "./register-embedding-services.ts";

/**
 * Both texts reach the window as the error message of the fallback answers, so they are written
 * for the user.
 */
const UNSUPPORTED =
  "The sqlite-vec rollback provider is not supported on ARM Windows (Snapdragon). Use the default LanceDB provider for semantic search.";
const NOT_LOADABLE =
  "Semantic search is unavailable because the selected sqlite-vec rollback provider could not be loaded on this system. Keyword search is still available.";

const logger = OTelLoggerFactory.getLogger("kestrune.startup");

/** Binds the store of vectors. Without the binding there is no search by meaning, and everything else works. */
export function registerVectorInfrastructure(
  container: DIContainer,
  connectionManager: ConnectionManager,
  eventBus: CentralEventBus,
): void {
  const selection = resolveVectorProviderSelection();
  if (selection.kind === "lancedb") {
    // "vault-local" serves the log only. The provider is created from the selection itself, where
    // the path stays undefined.
    const rootPath = selection.lancedbRootPath ?? "vault-local";
    logger.info("LanceDB vector provider selected", { rootPath });
  } else if (!isSqliteVecLoadable()) return;
  const provider = createVectorProvider({ ...selection, connectionManager });
  const infrastructure = createVectorInfrastructure({ provider, eventBus });
  container.rebind(ServiceTokens.VectorInfrastructure, infrastructure, { type: "singleton" });
  // Comes after the binding, so that whoever reacts to the readiness can already resolve the
  // infrastructure.
  infrastructure.markReady();
  logger.info("VectorInfrastructure initialized with vector provider", { provider: provider.name });
}

function isSqliteVecLoadable(): boolean {
  // Tries the extension with the given driver. A failure comes back as `ok` being false, and
  // `unsupported` tells a platform that cannot have it from one where loading failed.
  const { ok, version, latencyMs, unsupported } = verifySqliteVec(Database, logger);
  if (ok) {
    logger.info("sqlite-vec extension verified", { version, latencyMs });
    return true;
  }
  const { platform, arch } = process;
  const reason = unsupported ? UNSUPPORTED : NOT_LOADABLE;
  logger.error("sqlite-vec extension not loadable, vector search disabled", { platform, arch, reason });
  // Done here because the caller merely returns on false.
  registerEmbeddingFallbackHandlers(reason);
  return false;
}
