/*
 * Creates, checks and revokes the grants under which an agent may use an attachment. A new grant
 * must pass the checks of its source, its scope and, for an external runtime, its consent; only
 * then does the schema fill in defaults, the store save it and the event go out. Each later use
 * loads the grant again by its id and is judged against the scope and consent the caller holds
 * now, as the service keeps no grants in memory.
 */
import type { z } from "zod";
import { AgentRunEventType } from "../../../../../../shared/agent/agent-run-event-type.ts";
import { computeScopeLockHash } from "../scope/compute-scope-lock-hash.ts";
import { type AttachmentEventBus, announceAttachment } from "./announce-attachment.ts";
import {
  type AttachmentGrant,
  AttachmentGrantSchema,
  type AttachmentOperation,
  isGrantExpired,
} from "./attachment-grant.ts";
import { AttachmentGrantError } from "./attachment-grant-error.ts";
import type { AttachmentGrantStore } from "./attachment-grant-store.ts";
import {
  admitSource,
  assertGrantScopeForUse,
  type CurrentUse,
  type SourceToGrant,
} from "./attachment-scope.ts";
import { assertAttachable, hashSourceRef } from "./attachment-source-ref.ts";
import {
  assertEgressConsentForUse,
  assertEgressConsentOnCreate,
  type EgressConsent,
} from "./egress-consent.ts";

/**
 * The service works these out itself from the source, the admitted scope and the clock, so the
 * request type leaves them out.
 */
type DecidedFields =
  | ("sourceRefHash" | "scopeLockHash" | "scopeStatus" | "scopeReason" | "scopeBoundaryDimensions")
  | ("createdAt" | "revokedAt");

export type AttachmentGrantRequest = Readonly<Omit<z.input<typeof AttachmentGrantSchema>, DecidedFields>> &
  SourceToGrant & {
    /** What is attached. Only its digest is kept. */
    readonly sourceRef: object;
    readonly now?: number;
  };

export interface AttachmentGrantUse extends CurrentUse {
  readonly grantId: string;
  readonly operation: AttachmentOperation;
  readonly now?: number;
  readonly egressConsent?: EgressConsent;
}

/** What takes a source away needs no right to read it. */
const FREE_OF_SCOPE: readonly AttachmentOperation[] = ["revoke", "cleanup"];

/** Decides what may be attached to a conversation, and before each use whether that still holds. */
export class AttachmentGrantService {
  readonly #store: AttachmentGrantStore;
  readonly #eventBus: AttachmentEventBus | undefined;

  constructor(store: AttachmentGrantStore, eventBus?: AttachmentEventBus) {
    this.#store = store;
    this.#eventBus = eventBus;
  }

  async createGrant(request: AttachmentGrantRequest): Promise<AttachmentGrant> {
    const { sourceKind, sourceRef, scopeAuthority } = request;
    assertAttachable(sourceKind, sourceRef);
    const scope = admitSource(request);
    if (request.destination === "external_runtime") assertEgressConsentOnCreate(request);
    // The request is spread first so that the decided fields win over anything of the same name in
    // it. The schema then drops what it doesn't know, such as sourceRef and scopeAuthority, which
    // keeps the raw reference out of the store. A missing now leaves createdAt undefined, and the
    // schema's default fills it.
    const grant = validate({
      ...request,
      sourceRefHash: hashSourceRef(sourceRef),
      scopeLockHash: computeScopeLockHash(scopeAuthority),
      scopeStatus: scope.status,
      scopeReason: scope.reason,
      scopeBoundaryDimensions: [...scope.boundaryDimensions],
      allowedOps: [...new Set(request.allowedOps)],
      createdAt: request.now,
      revokedAt: null,
    });
    await this.#store.save(grant);
    announceAttachment(this.#eventBus, AgentRunEventType.ATTACHMENT_GRANTED, grant);
    return grant;
  }

  /**
   * The first check that fails decides the error code: a grant both revoked and expired reports
   * grant_revoked. Revoked and expired grants are refused for "revoke" and "cleanup" too, since
   * their exemption covers only the scope check.
   */
  async assertGrantActive(use: AttachmentGrantUse): Promise<AttachmentGrant> {
    const { operation } = use;
    const now = use.now ?? Date.now();
    const grant = await this.#read(use.grantId);
    if (grant.revokedAt !== null) {
      throw new AttachmentGrantError("grant_revoked", "Attachment grant is revoked");
    }
    if (isGrantExpired(grant, now)) {
      throw new AttachmentGrantError("grant_expired", "Attachment grant is expired");
    }
    if (!grant.allowedOps.includes(operation)) {
      const message = `Attachment grant does not allow operation: ${operation}`;
      throw new AttachmentGrantError("operation_not_allowed", message);
    }
    if (!FREE_OF_SCOPE.includes(operation)) assertGrantScopeForUse(grant, use);
    // Egress has to pass this on top of the scope check above.
    if (operation === "egress") assertEgressConsentForUse(grant, use.egressConsent);
    return grant;
  }

  /**
   * Looks at neither scope nor expiry. Revoking twice moves revokedAt to the later time and
   * announces it again.
   */
  async revokeGrant({
    grantId,
    now = Date.now(),
  }: Pick<AttachmentGrantUse, "grantId" | "now">): Promise<AttachmentGrant> {
    const grant = validate({ ...(await this.#read(grantId)), revokedAt: now });
    await this.#store.update(grant);
    announceAttachment(this.#eventBus, AgentRunEventType.ATTACHMENT_REVOKED, grant);
    return grant;
  }

  async #read(grantId: string): Promise<AttachmentGrant> {
    const grant = await this.#store.get(grantId);
    if (!grant) throw new AttachmentGrantError("grant_missing", "Attachment grant not found");
    return grant;
  }
}

/**
 * Turns schema failures into one grant error that names each faulty top-level field once and no
 * values; the details stay in the cause.
 */
function validate(grant: z.input<typeof AttachmentGrantSchema>): AttachmentGrant {
  const { data, error } = AttachmentGrantSchema.safeParse(grant);
  if (data) return data;
  const fields = [...new Set(error.issues.map(({ path }) => path[0]))].join(", ");
  throw new AttachmentGrantError("invalid_grant", `Attachment grant is not valid: ${fields}`, {
    cause: error,
  });
}
