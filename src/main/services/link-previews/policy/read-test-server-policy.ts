import type { LinkPreviewFetchPolicy } from "./link-preview-fetch-policy.ts";

/**
 * End-to-end tests name the one host of this computer that previews may be made of, and then no other is asked. Nobody
 * can do that to an application that was installed.
 */
export function readTestServerPolicy({
  isPackaged,
}: {
  readonly isPackaged: boolean;
}): Partial<LinkPreviewFetchPolicy> {
  const { KESTRUNE_E2E: isTest, KESTRUNE_E2E_WEB_HOST: host } = process.env;
  if (isPackaged || isTest !== "1" || !host) return {};
  return { allowedHostnames: [host], allowLocalhost: true, allowPrivateIpRanges: true };
}
