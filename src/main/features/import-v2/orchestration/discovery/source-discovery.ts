/*
 * Brings together the search for sources on this machine and the listing of those that a vault
 * already holds. The constructor builds both discovery services on the same files and logger. The
 * `answer…` methods take an unchecked request, pass it through `#answer` and report problems in
 * `errors`, while the `listImported…` methods beneath them take a vault id and reject when the
 * listing fails.
 */
import { z } from "zod";
import type {
  ImportedChromiumBookmarkProfile,
  ImportedChromiumBookmarkProfilesResponse,
  ImportedRoamGraph,
  ImportedRoamGraphsResponse,
  RoamGraphDiscoveryResponse,
} from "../../../../../../shared/imports/found-sources.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { ActiveImport } from "../active-import.ts";
import { ChromiumBookmarkDiscoveryService } from "./chromium-bookmark-discovery-service.ts";
import { listImportedBookmarkProfiles, listImportedRoamGraphs } from "./imported-sources.ts";
import { discoverRoamGraphsForWindow, RoamDiscoveryService } from "./roam-discovery-service.ts";
import type { SourceFiles } from "./source-files.ts";

export interface SourceDiscoveryParts {
  readonly files: SourceFiles;
  readonly logger: NamedLogger;
  /**
   * A function and not a list, so that each question sees the imports running at that moment.
   */
  readonly listImports: () => Iterable<ActiveImport>;
}

/**
 * Without a `vaultId` the choice of the vault is left to `openImportVault`, which takes the active
 * one.
 */
const ListRequestSchema = z.object({ vaultId: z.string().optional() });

/** Tells what on this machine can be imported, and what of it the vault holds already. */
export class SourceDiscovery {
  readonly roamDiscoveryService: RoamDiscoveryService;
  readonly chromiumBookmarkDiscoveryService: ChromiumBookmarkDiscoveryService;
  readonly #logger: NamedLogger;
  readonly #listImports: () => Iterable<ActiveImport>;

  constructor({ files, logger, listImports }: SourceDiscoveryParts) {
    this.roamDiscoveryService = new RoamDiscoveryService(files, logger);
    this.chromiumBookmarkDiscoveryService = new ChromiumBookmarkDiscoveryService(files, logger);
    this.#logger = logger;
    this.#listImports = listImports;
  }

  /** Never fails. */
  discoverRoamGraphs(): Promise<RoamGraphDiscoveryResponse> {
    return discoverRoamGraphsForWindow(this.roamDiscoveryService);
  }

  /**
   * Rejects when the vault can't be opened; `answerImportedRoamGraphs` turns that into an entry in
   * `errors`.
   */
  listImportedRoamGraphDatastores(vaultId?: string): Promise<ImportedRoamGraph[]> {
    return listImportedRoamGraphs(this.#listImports, vaultId);
  }

  listImportedChromiumBookmarkProfileDatastores(
    vaultId?: string,
  ): Promise<ImportedChromiumBookmarkProfile[]> {
    return listImportedBookmarkProfiles(this.#listImports, vaultId);
  }

  /** Never fails. */
  async answerImportedRoamGraphs(request: unknown): Promise<ImportedRoamGraphsResponse> {
    const { found: graphs, errors } = await this.#answer(request, "Roam graphs", (vaultId) =>
      this.listImportedRoamGraphDatastores(vaultId),
    );
    return { graphs, errors };
  }

  /** Never fails. */
  async answerImportedBookmarkProfiles(request: unknown): Promise<ImportedChromiumBookmarkProfilesResponse> {
    const { found: profiles, errors } = await this.#answer(request, "Chromium bookmark profiles", (vaultId) =>
      this.listImportedChromiumBookmarkProfileDatastores(vaultId),
    );
    return { profiles, errors };
  }

  /**
   * Checks the request, then calls `list`, and gives back either what was found or a single error,
   * never both. `what` only completes the line in the log.
   */
  async #answer<Found>(
    request: unknown,
    what: string,
    list: (vaultId?: string) => Promise<Found[]>,
  ): Promise<{ found: Found[]; errors: { message: string }[] }> {
    // Null and undefined count as a request without a vault id. Anything else that doesn't fit,
    // such as `{ vaultId: 9 }`, is answered with the first issue and isn't logged.
    const { success, data, error } = ListRequestSchema.safeParse(request ?? {});
    if (!success) return { found: [], errors: [{ message: error.issues[0]?.message ?? "Invalid request" }] };
    const { vaultId } = data;
    try {
      // The `await` has to stay inside the `try`, or a rejected listing would escape the `catch`.
      return { found: await list(vaultId), errors: [] };
    } catch (failure) {
      const message = messageOf(failure);
      this.#logger.error(`Failed to list imported ${what}`, { vaultId, error: message });
      return { found: [], errors: [{ message }] };
    }
  }
}
