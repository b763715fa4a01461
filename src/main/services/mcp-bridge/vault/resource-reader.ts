/*
 * Answers a request for one address with a title and a text. A fidelity report goes straight to
 * its action; other addresses are parsed, and their kind decides the way: a block is read in a
 * thread, a collection or a package part through an action, and the rest as a row of the vault's
 * database. Each way settles the user and the vault first. A missing block or row comes back as
 * undefined, which the entry method turns into an error, while a failed action throws at once.
 */
import { z } from "zod";
import type { BridgeResource } from "../../../../../shared/mcp-bridge/bridge-resources.ts";
import { type ParsedResourceUri, parseResourceUri } from "../../../../../shared/resource-uri.ts";
import { openUserVault, type UserVault } from "../../../database/vault/open-user-vault.ts";
import { toVaultId } from "../../../database/vault-names.ts";
import type { ActionRegistry } from "../../action-registry/action-registry.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { toReadingScope } from "../../reading-scope/reading-scope.ts";
import { escapeVaultTexts } from "../../vault-query/tool-results/escape-vault-texts.ts";
import { BridgeResourceReadRequestSchema } from "./bridge-requests.ts";
import { LISTED_DATASTORES } from "./list-resources.ts";

export interface ResourceReaderParts extends VaultActionParts {
  readonly actions: () => Pick<ActionRegistry, "get" | "invoke"> | undefined;
}

/** Its text is for models already, and escaped. */
const ReadableChunkSchema = z.object({ content: z.string() });

type Text = Pick<BridgeResource, "title" | "content">;

const FIDELITY_URI = /^kestrune:\/\/fidelity\/(?<vaultId>[^/]+)\/(?<datastoreGuid>[^/]+)$/;
const FIDELITY_ACTION = "import.getFidelityReport";

/**
 * Ends inside the WHERE clause of LISTED_DATASTORES, so a further condition must be joined with
 * AND. A datastore that is not listed can't be read by its address either.
 */
const DATASTORE = `
  SELECT datastore._id, datastore.guid, datastore.name, datastore.description, datasource.name AS datasource,
    datastore.ctime, datastore.mtime
  FROM ${LISTED_DATASTORES}`;

/** How the row of each kind is found, by its id, its guid or its name. */
const ROWS: Readonly<Partial<Record<ParsedResourceUri["type"], string>>> = {
  datastore: `${DATASTORE} AND @id IN (CAST(datastore._id AS TEXT), datastore.guid)`,
  datasource: `SELECT _id, name, ctime, mtime FROM datasource WHERE name = @id AND ai_access <> 'denied'`,
  project: `SELECT _id, guid, name, description, status, ctime, mtime FROM project
    WHERE @id IN (CAST(_id AS TEXT), guid)`,
};

/** Reads what an address of the vault leads to, for AI programs outside. */
export class ResourceReader {
  readonly #parts: ResourceReaderParts;

  constructor(parts: ResourceReaderParts) {
    this.#parts = parts;
  }

  async handleResourceRead(payload: unknown): Promise<BridgeResource> {
    const { uri } = BridgeResourceReadRequestSchema.parse(payload);
    const { vaultId, datastoreGuid } = FIDELITY_URI.exec(uri)?.groups ?? {};
    if (vaultId && datastoreGuid) return this.handleFidelityResourceRead(uri, vaultId, datastoreGuid);
    // Clients escape the names that they put into the templates. The vault's own addresses have them as they are.
    const found = (await this.#find(uri)) ?? (await this.#find(unescapeUri(uri)));
    if (!found) throw new Error(`There is no resource ${uri}`);
    // The address goes back as the client wrote it, even if its unescaped form was the one that
    // led to the resource.
    return { uri, ...found };
  }

  async handleFidelityResourceRead(
    uri: string,
    vaultId: string,
    datastoreGuid: string,
  ): Promise<BridgeResource> {
    // Asked before the call, so that a missing registry and a missing action give the same
    // message.
    if (!this.#parts.actions()?.get(FIDELITY_ACTION)) {
      throw new Error("Fidelity analysis subsystem is not available");
    }
    const answer = await this.#invoke(FIDELITY_ACTION, vaultId, { datastoreGuid });
    const { result } = answer as { readonly result: unknown };
    // A report that doesn't exist yet is an answer and not a failure: null or undefined becomes a
    // small status object.
    const report = result ?? {
      status: "no_result",
      message: `No fidelity analysis result found for datastore ${datastoreGuid} in vault ${vaultId}.`,
    };
    return { uri, title: `Fidelity Report: ${datastoreGuid}`, content: toText(report) };
  }

  async #find(uri: string): Promise<Text | undefined> {
    const resource = parseResourceUri(uri);
    return resource ? this.#read(resource) : undefined;
  }

  async #read(resource: ParsedResourceUri): Promise<Text | undefined> {
    const { type, id, identifier, vaultGuid, contextPackagePart: part } = resource;
    if (type === "block") {
      const { user, id: vaultId } = await this.#open(vaultGuid);
      const reader = toReadingScope(true, undefined, vaultId);
      // Any identifier but "primary" makes the query look in source_uid, where one id may belong
      // to several blocks.
      const wanted = { id, isSourceUid: identifier !== "primary", reader };
      return this.#parts.threads.read(user, vaultId, "bridgeBlock", wanted);
    }
    if (type === "collection") {
      // If this action fails, it throws out of the first attempt, and the unescaped address is not
      // tried.
      const collection = await this.#invoke("collection.resolve", vaultGuid, { guid: String(id) });
      return { title: `Collection: ${id}`, content: toText(collection) };
    }
    if (part?.kind === "manifest") {
      const manifest = await this.#invoke("context.package.readManifest", vaultGuid, { packageId: id });
      return { title: `Context package: ${id}`, content: toText(manifest) };
    }
    if (part) {
      const { chunkId } = part;
      const chunk = await this.#invoke("context.package.readArtifact", vaultGuid, { packageId: id, chunkId });
      const { content } = ReadableChunkSchema.parse(chunk);
      // Goes out without toText, which would escape it a second time and wrap it in JSON quotes.
      return { title: `Context package: ${id}, ${chunkId}`, content };
    }
    return this.#readRow(resource);
  }

  async #readRow({ type, id, vaultGuid }: ParsedResourceUri): Promise<Text | undefined> {
    const vault = await this.#open(vaultGuid);
    const row = vault.connect().get<{ readonly name: string }>(ROWS[type]!, { id: String(id) });
    // No row stays undefined, so that the caller can try the next form of the address.
    return row && { title: escapeVaultTexts(row.name), content: toText(row) };
  }

  /** Through all gates, as whatever an AI program outside asks for. */
  async #invoke(actionId: string, reference: string | undefined, input: object): Promise<unknown> {
    const { user, vaultId } = await this.#enter(reference);
    const surface = "mcp";
    // The registry is fetched anew for each call because it may be undefined. The user comes from
    // #enter, and the surface tells the registry that the call stems from MCP.
    const result = await this.#parts.actions()?.invoke(actionId, { vaultId, ...input }, user, { surface });
    if (!result) throw new Error(`Action '${actionId}' is not available`);
    if (!result.success) throw new Error(result.error.message);
    return result.data;
  }

  async #open(reference: string | undefined): Promise<UserVault> {
    const { user, vaultId } = await this.#enter(reference);
    // The user is known by now, so the vault is opened with a context service that just hands out
    // this user.
    const contextService = { getActiveUserContext: async () => user };
    return openUserVault(vaultId, { contextService, dbInfra: this.#parts.dbInfra });
  }

  /** The vault may be somebody else's, which whoever reads it finds out. */
  async #enter(reference: string | undefined) {
    const wanted = reference && toVaultId(reference);
    const user = await this.#parts.contextService.getActiveUserContext(wanted);
    if (!user) throw new Error("No active user context");
    // Without a reference the user's active vault is meant.
    return { user, vaultId: wanted ?? user.environment.activeVaultId };
  }
}

function unescapeUri(uri: string): string {
  try {
    // Throws on a malformed escape such as "100%". The address then stays as it is, and the second
    // search repeats the first.
    return decodeURIComponent(uri);
  } catch {
    return uri;
  }
}

function toText(value: unknown): string {
  // Escaping comes before JSON.stringify, so it works on the values and not on the finished JSON.
  return JSON.stringify(escapeVaultTexts(value), null, 2);
}
