/*
 * Checks the consent metadata that attachments need on their way to an external runtime. Creating
 * a grant requires every consent field to be filled in; using it also requires each to equal the
 * consent active now. Errors name the fields concerned, not their values.
 */
import type { AttachmentGrant } from "./attachment-grant.ts";
import { AttachmentGrantError } from "./attachment-grant-error.ts";

/**
 * Both types and both checks derive from this list, so a field added here is required and compared
 * everywhere.
 */
const CONSENT_FIELDS = [
  "providerKind",
  "externalRuntimeInstanceId",
  "modelId",
  "consentVersion",
  "consentId",
] as const;
type ConsentField = (typeof CONSENT_FIELDS)[number];

/** What the user agreed to: this model of this outside program may get attachments. */
export type EgressConsent = Readonly<Record<ConsentField, string>>;

type ConsentClaim = { readonly [Field in ConsentField]?: string | null };

export function assertEgressConsentOnCreate(claim: ConsentClaim): void {
  assertComplete(claim, "External attachment egress grant is missing consent metadata");
}

export function assertEgressConsentForUse(grant: AttachmentGrant, consent: EgressConsent | undefined): void {
  if (grant.destination !== "external_runtime") {
    throw invalid("Attachment egress requires an external runtime destination");
  }
  assertComplete(grant, "Attachment egress grant is missing consent metadata");
  if (!consent) throw invalid("Active egress consent metadata is required to use attachment grant");
  // Compared exactly, without trimming: "m-1" and "m-1 " are both complete, yet differ.
  const different = CONSENT_FIELDS.filter((field) => grant[field] !== consent[field]);
  if (different.length > 0) {
    throw invalid(`Active egress consent does not match attachment grant: ${different.join(", ")}`);
  }
}

function assertComplete(claim: ConsentClaim, complaint: string): void {
  // Undefined, null and blank text all count as missing.
  const missing = CONSENT_FIELDS.filter((field) => !claim[field]?.trim());
  if (missing.length > 0) throw invalid(`${complaint}: ${missing.join(", ")}`);
}

const invalid = (message: string) => new AttachmentGrantError("invalid_grant", message);
