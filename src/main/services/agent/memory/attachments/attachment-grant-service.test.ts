/*
 * Checks the whole life of an attachment grant, from its creation through its use to its
 * revocation, with a real database and a bus that only records calls. The fixtures build on one
 * valid upload, and each case changes just what it is about. Two tables show what is refused, one
 * when a grant is created and one when it is used. The last test checks how a set of grants is
 * summed up for a run.
 */
import { expect, it, vi } from "vitest";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import { buildScopeAuthority } from "../scope/build-scope-authority.ts";
import type { ScopeParams } from "../scope/scope-params.ts";
import { type AttachmentGrantRequest, AttachmentGrantService } from "./attachment-grant-service.ts";
import { AttachmentGrantStore } from "./attachment-grant-store.ts";
import { buildAttachmentSourceInventoryItem } from "./build-attachment-source-inventory-item.ts";

/**
 * Requested and effective scope are the same here, so the authority and the parameters always fit
 * each other. Cases that need a mismatch replace one of the two.
 */
const underScope = (scope: ScopeParams) => ({
  scopeAuthority: buildScopeAuthority({ requestedScopeParams: scope, effectiveScopeParams: scope }),
  effectiveScopeParams: scope,
});

/**
 * No limits at all, as opposed to the scope below, which is limited to two datastores and one tag.
 */
const ANYWHERE = underScope({});
/**
 * The ids are strings here, while the owners in the cases below give them as numbers. Both forms
 * must match.
 */
const LETTERS = underScope({ datastoreIds: ["1", "2"], tagIds: ["9"] });

/**
 * The right to read is named twice on purpose, since the grant must keep it once. The fixed time
 * and id make results comparable.
 */
const UPLOAD: AttachmentGrantRequest = {
  vaultId: "vault-1",
  threadId: "thread-1",
  actorId: "ada",
  actorType: "user",
  sourceKind: "pending_upload",
  sourceRef: { type: "file", fileName: "plan.pdf", referenceIndex: 0 },
  allowedOps: ["read", "read", "revoke"],
  custodyTier: "workspace_projection",
  runtimeBackend: "internal",
  destination: "internal_model",
  grantId: "grant-1",
  now: 1000,
  ...ANYWHERE,
};
/**
 * Only refers to something that is already stored, so unlike an upload it has a place among
 * datastores and tags that a scope can exclude.
 */
const BLOCK: AttachmentGrantRequest = {
  ...UPLOAD,
  sourceKind: "block",
  sourceRef: { type: "block", blockId: 7 },
  custodyTier: "reference_only",
};
/**
 * Serves twice: spread into the grant as what the user agreed to, and passed at use as what is
 * claimed. The two must agree, down to the model.
 */
const CONSENT = {
  providerKind: "codex",
  externalRuntimeInstanceId: "instance-1",
  modelId: "m-1",
  consentVersion: "1",
  consentId: "consent-1",
};
/**
 * May only be sent out, not read, and only to an outside program.
 */
const EGRESS: AttachmentGrantRequest = {
  ...UPLOAD,
  ...CONSENT,
  allowedOps: ["egress"],
  runtimeBackend: "codex",
  destination: "external_runtime",
};
const OWNER = { vaultId: "vault-1", projectId: null };
/**
 * A valid use, one second after the grant was made at 1000. Cases spread their changes over it, so
 * a field set to undefined counts as not given.
 */
const USE = { grantId: "grant-1", operation: "read", now: 2000, owner: OWNER, ...ANYWHERE } as const;

/**
 * Returns the connection and the store too, so that tests can look past the service at what was
 * really written.
 */
async function openGrants() {
  const { connection } = await applicationDatabase("agent-receipts");
  const store = new AttachmentGrantStore(() => connection);
  const publish = vi.fn();
  return { connection, store, publish, grants: new AttachmentGrantService(store, { publish }) };
}

it("keeps what was attached until it is revoked, without the name of a file", async () => {
  const { connection, store, publish, grants } = await openGrants();
  const grant = await grants.createGrant(UPLOAD);
  // Of read, read and revoke, two rights remain. Consent that wasn't given is kept as null.
  expect(grant).toMatchObject({ allowedOps: ["read", "revoke"], createdAt: 1000, consentId: null });
  // What was returned and what was stored must be the same, or a later check would judge by other
  // facts than the caller saw.
  expect(await store.get("grant-1")).toEqual(grant);
  expect(await grants.assertGrantActive(USE)).toEqual(grant);
  // Takes the rows and the events together, since a file's name could get out through either.
  const told = JSON.stringify([connection.all("SELECT * FROM agent_attachment_grants"), publish.mock.calls]);
  expect(told).not.toContain("plan.pdf");

  for (const now of [3000, 4000]) {
    // Revoking again is no error. It moves the time, from 3000 to 4000, and leaves the rest as it
    // was.
    expect(await grants.revokeGrant({ grantId: "grant-1", now })).toEqual({ ...grant, revokedAt: now });
  }
  // The use is dated 2000, before either revocation, and is refused all the same. That a grant was
  // revoked counts, not when.
  await expect(grants.assertGrantActive(USE)).rejects.toMatchObject({ code: "grant_revoked" });
  await expect(grants.revokeGrant({ grantId: "grant-2" })).rejects.toMatchObject({ code: "grant_missing" });
  // The second revocation is announced like the first, while the refused one for grant-2 leaves no
  // event.
  expect(publish.mock.calls.map(([{ type }]) => type)).toEqual([
    "agent.attachment.granted",
    "agent.attachment.revoked",
    "agent.attachment.revoked",
  ]);

  // Broken JSON must fail and name its column. Read as an empty list, it would look like a grant
  // without rights.
  connection.run("UPDATE agent_attachment_grants SET allowed_ops_json = '['");
  await expect(store.get("grant-1")).rejects.toThrow("allowed_ops_json");
});

// Uploads have no datastore of their own, so a scope that is limited to some, or to none as in a
// new project, doesn't keep them out. A block does have one and must lie inside: datastore 2 and
// tag 9 are both within the limits.
it.each<[string, Partial<AttachmentGrantRequest>]>([
  ["a picture that has no name", { ...UPLOAD, sourceRef: { type: "image", fileName: "" } }],
  ["a file in a conversation that is limited to some datastores", { ...UPLOAD, ...LETTERS }],
  [
    "a file in a project that has no datastores yet",
    { ...UPLOAD, projectId: "7", ...underScope({ projectId: "7", datastoreIds: [] }) },
  ],
  [
    "a block that lies within the scope",
    { ...BLOCK, ...LETTERS, owner: { vaultId: "vault-1", datastoreId: 2, tagIds: [9] } },
  ],
])("lets users attach %s, and the agent read it", async (_, request) => {
  const { grants } = await openGrants();
  await grants.createGrant({ ...UPLOAD, ...request });
  // The use repeats the scope and the project of the grant. Its owner tells only vault and
  // project, so for the block, datastore and tags matter when the grant is made.
  const { scopeAuthority, effectiveScopeParams, projectId = null } = request;
  const use = { ...USE, scopeAuthority, effectiveScopeParams, owner: { ...OWNER, projectId } };
  expect(await grants.assertGrantActive(use)).toMatchObject({ scopeStatus: "selected" });
});

// Each case spoils one thing in a valid request and names a part of the message that must follow,
// so a refusal for some other reason doesn't pass. Where authority and parameters disagree, the
// message lists the dimensions that are missing from the parameters.
it.each<[string, Partial<AttachmentGrantRequest>, string]>([
  ["a kind that nobody knows", { sourceKind: "page" as "block" }, "not supported: page"],
  ["a block without its id", { sourceKind: "block" }, "does not fit the kind"],
  ["a page of the web", { ...BLOCK, sourceRef: { ...BLOCK.sourceRef, href: "https://a.example" } }, "remote"],
  [
    "anything where reading was denied",
    { scopeAuthority: buildScopeAuthority({ deniedDimensions: ["vault"] }) },
    "denied scope authority",
  ],
  [
    "anything under a scope that isn't told",
    { ...LETTERS, effectiveScopeParams: {} },
    ": datastoreIds, tagIds",
  ],
  [
    "a block of another datastore",
    { ...BLOCK, ...LETTERS, owner: { datastoreId: 3, tagIds: [9] } },
    "outside-effective-authority",
  ],
  ["a file for an outside program without consent", { ...EGRESS, consentId: "" }, "metadata: consentId"],
  ["an unknown right", { allowedOps: ["publish" as "read"] }, "not valid: allowedOps"],
])("refuses %s", async (_, request, message) => {
  const { connection, grants } = await openGrants();
  const refused = grants.createGrant({ ...UPLOAD, ...request });
  await expect(refused).rejects.toThrow(message);
  // The same promise is checked twice, so the service is called once. The name shows that this is
  // a refusal and not some accidental error.
  await expect(refused).rejects.toThrow(expect.objectContaining({ name: "AttachmentGrantError" }));
  // Refused means that nothing was written, not even a grant that can't be used.
  expect(connection.all("SELECT * FROM agent_attachment_grants")).toEqual([]);
});

// The first object changes the grant, the second its use. An end of 2000 is refused at 2000, so
// the end itself no longer belongs to the time allowed. A block granted without limits is refused
// under a narrower scope even when no owner data changes. Sending outside needs three things
// together: the right to do so, matching consent, and a grant that was made for an outside
// program.
it.each<[string, object, object, string]>([
  ["after its end", { expiresAt: 2000 }, {}, "Attachment grant is expired"],
  ["for more than was allowed", {}, { operation: "process" }, "does not allow operation: process"],
  ["without telling the scope", {}, { scopeAuthority: undefined }, "Current scope authority is required"],
  ["without telling whose it is", {}, { owner: undefined }, "owner metadata is required"],
  ["under another scope, where it is an entry", BLOCK, LETTERS, "does not match attachment grant authority"],
  ["in another vault", {}, { effectiveVaultId: "vault-2" }, "no longer inside active scope authority"],
  [
    "in another project",
    {},
    { owner: { ...OWNER, projectId: "7" } },
    "no longer inside active scope authority",
  ],
  ["outside without consent", EGRESS, { operation: "egress" }, "Active egress consent metadata is required"],
  [
    "outside with a model that nobody agreed to",
    EGRESS,
    { operation: "egress", egressConsent: { ...CONSENT, modelId: "m-2" } },
    "does not match attachment grant: modelId",
  ],
  [
    "outside when it was meant for a model of ours",
    { allowedOps: ["egress"] },
    { operation: "egress", egressConsent: CONSENT },
    "requires an external runtime destination",
  ],
])("refuses the use of an attachment %s", async (_, request, use, message) => {
  const { grants } = await openGrants();
  await grants.createGrant({ ...UPLOAD, ...request });
  // The grant itself is made without trouble. Only its use may fail, so the error can't stem from
  // createGrant.
  await expect(grants.assertGrantActive({ ...USE, ...use })).rejects.toThrow(message);
});

it("leaves a file to its conversation, whatever else that may read by now", async () => {
  const { grants } = await openGrants();
  await grants.createGrant(UPLOAD);
  // Granted without limits and used under a limited scope. The same change gets a block refused in
  // the table above.
  expect(await grants.assertGrantActive({ ...USE, ...LETTERS })).toMatchObject({ grantId: "grant-1" });
});

it("sends attachments to the program that the user agreed to, until the last moment", async () => {
  const { grants } = await openGrants();
  // Ends one millisecond after the use at 2000, the counterpart to the case that ends at exactly
  // 2000.
  await grants.createGrant({ ...EGRESS, expiresAt: 2001 });
  await grants.assertGrantActive({ ...USE, operation: "egress", egressConsent: CONSENT });
});

it("sums up what a run was shown", async () => {
  const { grants } = await openGrants();
  await grants.createGrant(UPLOAD);
  // Both calls return the grant as it now stands, so the summary can be built without reading the
  // store.
  const revoked = await grants.revokeGrant({ grantId: "grant-1" });
  const active = await grants.createGrant({ ...BLOCK, grantId: "grant-2" });
  const { scopeAuthority: authority } = ANYWHERE;
  // The revoked upload counts as omitted and the block as selected, 1 and 1 of 2. The counts by
  // kind include only what is selected, so no upload appears there.
  expect(buildAttachmentSourceInventoryItem({ authority, grants: [revoked, active] })).toMatchObject({
    type: "attachment",
    status: "selected",
    selectionReason: "attachment-grants",
    selectedCount: 1,
    omittedCount: 1,
    totalCount: 2,
    attachmentSourceKindCounts: { block: 1 },
  });
  // With only a revoked grant, the summary gives the same reason as if there were none.
  expect(buildAttachmentSourceInventoryItem({ authority, grants: [revoked] })).toMatchObject({
    status: "omitted",
    selectionReason: "no-grants",
    scope: { reason: "not-yet-hydrated" },
  });
});
