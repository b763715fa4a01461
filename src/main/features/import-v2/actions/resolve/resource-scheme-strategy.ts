/*
 * Serves stored files to users and agents, either as bytes or as the path of a copy. Both ways go
 * through one private lookup, which checks the scope, the state of the datastore and the index
 * before it asks the resolver for a path. Expected obstacles come back as refusals, while a
 * missing resolver, a path outside the folder or a wrong digest is thrown.
 */
import { join, sep } from "node:path";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../../database/context/execution-context.ts";
import type { DatastoreSubsystem } from "../../../../services/datastore/datastore-subsystem.ts";
import { copyForOthers } from "../../../../services/shell/opened-copies.ts";
import type { ResolvedResource } from "../../packages/resource-resolver.ts";
import type { ResourceLocation } from "./located-target.ts";
import { type FileReader, readWholeFile } from "./read-whole-file.ts";
import {
  type ResolvedBytes,
  type ResolvedPath,
  type ResolveRefusal,
  type ResolveRequest,
  refused,
} from "./resolve-result.ts";
import {
  ResourcePathEscapeError,
  ResourceResolverUnavailableError,
  ResourceStrategyHashMismatchError,
} from "./resource-strategy-errors.ts";
import { isInDatastoreScope, restrictsDatastores } from "./scope-compliance-gate.ts";
import { HASH_PREFIX_LENGTH, sha256Hex } from "./sha256-hex.ts";

export type ResourceDatastores = Pick<
  DatastoreSubsystem,
  "ensureResourceIndexForDatastore" | "getResourceResolver"
>;

/**
 * A SHA-256 digest has 32 bytes, which makes 64 characters in hex.
 */
const SHA256_LENGTH = 64;

/** Hands out the files that imports have stored in the folders of their datastores. */
export class ResourceSchemeStrategy {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.resolve");
  readonly #datastores: ResourceDatastores;
  readonly #readFile: FileReader;

  constructor(datastores: ResourceDatastores, readFile: FileReader = readWholeFile) {
    this.#datastores = datastores;
    this.#readFile = readFile;
  }

  async resolve(
    location: ResourceLocation,
    ctx: ExecutionContext,
    request: ResolveRequest,
  ): Promise<ResolvedBytes | ResolveRefusal> {
    const found = await this.#find(location, ctx, request);
    // A refusal is recognised by its kind, so a found resource must not have a property of that
    // name.
    if ("kind" in found) return found;
    const { absolutePath, eventNumber, source: resolverSource } = found;
    const bytes = await this.#readFile(absolutePath);
    const { datastoreId, filename } = location;
    const { actor } = request;
    const sha256 = actor === "agent" ? await sha256Hex(bytes) : "";
    // The name's first 64 characters are the expected digest, so an extension after them plays no
    // part. They are put in lower case because the computed hex is in lower case.
    const expectedSha256 = filename.slice(0, SHA256_LENGTH).toLowerCase();
    if (sha256 && sha256 !== expectedSha256) {
      throw new ResourceStrategyHashMismatchError(filename, expectedSha256, sha256);
    }
    this.#logger.debug("resource strategy resolved", {
      datastoreId,
      filename,
      resolverSource,
      eventNumber,
      actor,
      byteCount: bytes.byteLength,
    });
    return {
      kind: "ok",
      source: "resource",
      bytes,
      contentHashPrefix: sha256.slice(0, HASH_PREFIX_LENGTH),
      warnings: [],
      receipt: { targetPath: absolutePath, staleContent: false, resolverSource },
    };
  }

  /** Gives the place of a copy: whoever learns it could write there. */
  async resolvePath(
    location: ResourceLocation,
    ctx: ExecutionContext,
    request: ResolveRequest,
  ): Promise<ResolvedPath | ResolveRefusal> {
    const found = await this.#find(location, ctx, request);
    if ("kind" in found) return found;
    const { absolutePath: storedPath, eventNumber, source: resolverSource } = found;
    const { datastoreId, datastoreDir, filename, name } = location;
    const { actor } = request;
    this.#logger.debug("resource strategy resolved path", {
      datastoreId,
      filename,
      resolverSource,
      eventNumber,
      actor,
    });
    const receipt = { targetPath: storedPath, staleContent: false, resolverSource };
    // Hands over the folder two levels above the datastore's, so /v/p/d gives /v. The receipt
    // still names the stored file and not the copy.
    const absolutePath = await copyForOthers(join(datastoreDir, "../.."), storedPath, name);
    return { kind: "ok", source: "resource", absolutePath, isDirectory: false, receipt };
  }

  async #find(
    location: ResourceLocation,
    ctx: ExecutionContext,
    { actor }: ResolveRequest,
  ): Promise<ResolvedResource | ResolveRefusal> {
    const { datastoreId: datastoreGuid, datastoreDir, filename } = location;
    // A scope on the context binds users and agents alike. Without one a user may go on, but an
    // agent is refused, so a missing scope can't widen what an agent reaches.
    if (restrictsDatastores(ctx)) {
      if (!isInDatastoreScope(location, ctx)) {
        return refused("OUT_OF_SCOPE", `Datastore ${datastoreGuid} is not in the current scope.`);
      }
    } else if (actor === "agent") return refused("OUT_OF_SCOPE", "no datastore scope on context");
    if (location.deletionInProgress) {
      const message = `Datastore ${datastoreGuid} is being deleted; resource resolves are paused.`;
      return refused("DATASTORE_DELETION_IN_PROGRESS", message);
    }

    // Comes before the lookup, which needs the index, and after the refusals, so that a datastore
    // out of scope or being deleted is not indexed.
    await this.#datastores.ensureResourceIndexForDatastore(datastoreDir, datastoreGuid);
    const resolver = this.#datastores.getResourceResolver();
    if (!resolver) throw new ResourceResolverUnavailableError(filename);
    const resource = await resolver.resolve({ datastoreDir, datastoreGuid, filename });
    if (!resource) {
      const message = `Resource ${filename} not found in datastore ${datastoreGuid}.`;
      return refused("RESOURCE_NOT_FOUND", message);
    }
    const { absolutePath } = resource;
    // The separator at the end matters: with /p/ab as the folder, /p/abc/x starts with the same
    // characters, but not with /p/ab/.
    if (!absolutePath.startsWith(datastoreDir.endsWith(sep) ? datastoreDir : datastoreDir + sep)) {
      throw new ResourcePathEscapeError(absolutePath, datastoreDir);
    }
    return resource;
  }
}
