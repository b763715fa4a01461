/*
 * Translates the outcome of a support bundle into the type and payload of one event. Each payload
 * is put together from named fields, so whatever else a result carries doesn't reach the listeners
 * unless it is added here.
 */
import { SupportBundleEventType } from "../../../../shared/channels/support-bundle.ts";
import type { SupportBundleResult } from "../../../../shared/support-bundle/support-bundle.ts";

/** The event by which others hear how a bundle ended. */
export function describeEnd(
  result: SupportBundleResult,
): { readonly type: string; readonly payload: Record<string, unknown> } | undefined {
  switch (result.outcome) {
    case "saved": {
      const { outcome, bundleFileName } = result;
      return { type: SupportBundleEventType.BUNDLE_COMPLETED, payload: { outcome, bundleFileName } };
    }
    case "cancelled":
      return { type: SupportBundleEventType.BUNDLE_CANCELLED, payload: {} };
    case "timedOut": {
      const { stage, error } = result;
      return { type: SupportBundleEventType.BUNDLE_TIMED_OUT, payload: { stage, error } };
    }
    case "failed": {
      const payload = { error: result.error, step: "failed" };
      return { type: SupportBundleEventType.BUNDLE_FAILED, payload };
    }
    // Any other outcome has no event, so the caller must be ready for undefined.
    default:
      return undefined;
  }
}
