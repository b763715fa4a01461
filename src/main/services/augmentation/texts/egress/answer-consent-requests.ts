/*
 * Grants, revokes and looks up a user's consent to send block text to a cloud provider. Both
 * functions first derive the provider from the model id and stop there if none is known. They then
 * turn one question with several action ids into one destination per action for the consent store.
 * A failure of that store is logged and comes back as an ordinary result, so callers read the
 * outcome from its fields.
 */
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { findCloudProvider } from "../engine-choice.ts";
import type { AugmentationConsents } from "./augmentation-consents.ts";
import type { EgressConsentRequest, EgressConsentResult, EgressConsentState } from "./consent-requests.ts";

/** For the user whom the application knows, never for one whom a request names. */
export interface ConsentQuestion extends Omit<EgressConsentRequest, "vaultId"> {
  readonly userId: string;
  readonly vaultId: string;
}

export interface ConsentAnswerParts {
  readonly consents: Pick<AugmentationConsents, "hasConsent" | "record" | "revoke">;
  readonly logger: Pick<NamedLogger, "warn">;
}

/** What was granted or revoked before a failure stays so. */
export async function applyEgressConsentMutation(
  { actionIds, ...question }: ConsentQuestion,
  mode: "grant" | "revoke",
  { consents, logger }: ConsentAnswerParts,
): Promise<EgressConsentResult> {
  const { modelId } = question;
  const providerKind = findCloudProvider(modelId);
  if (!providerKind) return { success: false, error: `No known cloud provider for model "${modelId}".` };
  try {
    // Goes one by one, so a failure leaves a clear boundary: if the second of three ids fails, the
    // first stays changed and the third is never tried.
    for (const actionId of actionIds) {
      const destination = { ...question, actionId, providerKind };
      await (mode === "grant" ? consents.record(destination) : consents.revoke(destination));
    }
    return { success: true, providerKind };
  } catch (error) {
    logger.warn(`Failed to ${mode} augmentation egress consent`, { error: messageOf(error) });
    return { success: false, providerKind, error: `Could not ${mode} egress consent.` };
  }
}

export async function readEgressConsent(
  { actionIds, ...question }: ConsentQuestion,
  { consents, logger }: ConsentAnswerParts,
): Promise<EgressConsentState> {
  const providerKind = findCloudProvider(question.modelId);
  if (!providerKind) return { granted: false };
  try {
    const answers = await Promise.all(
      actionIds.map((actionId) => consents.hasConsent({ ...question, actionId, providerKind })),
    );
    // One action without consent makes the whole answer false; the state doesn't tell which one it
    // was.
    return { granted: answers.every(Boolean), providerKind };
  } catch (error) {
    logger.warn("Failed to read augmentation egress consent", { error: messageOf(error) });
    // Consent that can't be read counts as not given, though the provider can still be named.
    return { granted: false, providerKind };
  }
}
