/*
 * Looks the work up by name in `BUNDLE_WORK` and returns what it gives for the input.
 */
import { BUNDLE_WORK } from "../main/services/support-bundle/bundle-work.ts";
import type { BundleTask } from "../main/services/support-bundle/run-in-thread.ts";

export default function supportBundleWorker({ name, input }: BundleTask): unknown {
  return BUNDLE_WORK[name](input as never);
}
