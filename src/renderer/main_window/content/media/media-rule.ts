import type { z } from "zod";
import type { MediaRenderingSchema } from "../../../../main/services/settings/media-rendering.ts";
import type { MediaFile } from "./media-file.ts";

export type MediaRendering = z.infer<typeof MediaRenderingSchema>;

interface MediaRule {
  readonly enabled: boolean;
  readonly allowedTypes?: readonly unknown[] | null | undefined;
  readonly maxSize?: number | null | undefined;
  /** Whether the user has switched it on or off. */
  readonly isChosen?: boolean;
}

/** The setting knows some kinds of sources by names of its own. */
const SETTING_NAMES: Readonly<Record<string, string>> = {
  "roam-research": "roam",
  markdown: "textFolders",
  "x-twitter": "twitter",
  filesystem: "filesystemInventory",
};
const NOTES = "markdown";
const MOST_BYTES = 10 * 1024 * 1024;

const nameInSetting = (datasourceName: string): string => SETTING_NAMES[datasourceName] ?? datasourceName;

/** Whether the user wants to see such a file of such a source without asking for it. */
export function isShownAtOnce(
  rendering: MediaRendering | undefined,
  datasourceName: string,
  { mimeType, sizeBytes = 0 }: Pick<MediaFile, "mimeType" | "sizeBytes">,
): boolean {
  if (!isSwitchedOn(rendering, datasourceName)) return false;
  const { allowedTypes, maxSize } = findRule(rendering, datasourceName) ?? {};
  const isAllowed = (pattern: unknown) =>
    pattern === "*/*" || pattern === mimeType || pattern === `${mimeType.split("/", 1)[0]}/*`;
  return (allowedTypes?.some(isAllowed) ?? true) && sizeBytes <= (maxSize || MOST_BYTES);
}

/** The pictures of a note are part of what somebody wrote: they are on until the user switches them off. */
export function isSwitchedOn(rendering: MediaRendering | undefined, datasourceName: string): boolean {
  const rule = findRule(rendering, datasourceName);
  return rule !== undefined && (rule.enabled || (datasourceName === NOTES && !rule.isChosen));
}

/** What holds for a kind of source. */
const findRule = (rendering: MediaRendering | undefined, datasourceName: string): MediaRule | undefined =>
  rendering?.datasources[nameInSetting(datasourceName)] ?? rendering?.default;

const choose = <Rule extends object>(rule: Rule, enabled: boolean) => ({ ...rule, enabled, isChosen: true });

/** The setting with this kind of source switched on or off. */
export function withMediaShown(
  rendering: MediaRendering,
  datasourceName: string,
  enabled = true,
): MediaRendering {
  const name = nameInSetting(datasourceName);
  const rule = rendering.datasources[name] ?? { paths: [], allowedTypes: ["image/*", "video/*"] };
  return { ...rendering, datasources: { ...rendering.datasources, [name]: choose(rule, enabled) } };
}

/** The setting with all media switched on or off. Kinds of sources that it doesn't name follow the default. */
export function withAllMediaShown(rendering: MediaRendering, enabled = true): MediaRendering {
  const rules = Object.entries(rendering.datasources).map(([name, rule]) => [name, choose(rule, enabled)]);
  return {
    ...rendering,
    default: choose(rendering.default, enabled),
    datasources: Object.fromEntries(rules),
  };
}
