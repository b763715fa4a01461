import type { ChromiumBookmarkProfile } from "../../../../../../shared/imports/found-sources.ts";

type TextField =
  | "browserId"
  | "browserLabel"
  | "channel"
  | "userDataPath"
  | "browserFamily"
  | "profileName"
  | "profileLabel"
  | "profilePath";

/** The profile that the bookmarks are from, as far as it is known. */
export type ChromiumProfileMetadata = { readonly discoveryId?: string } & Partial<
  Readonly<Record<TextField & keyof ChromiumBookmarkProfile, string>>
> & { readonly profilePath: string };

const WITHOUT_DEFAULT = ["discoveryId", "browserId", "browserLabel", "channel", "userDataPath"] as const;

export function readProfileMetadata(
  pluginConfig: Readonly<Record<string, unknown>> = {},
  path: string,
  name: string,
): ChromiumProfileMetadata {
  const read = (field: string) => {
    const value = pluginConfig[field];
    return typeof value === "string" && value !== "" ? value : undefined;
  };
  const known = WITHOUT_DEFAULT.flatMap((field) => {
    const value = read(field);
    return value === undefined ? [] : [[field, value] as const];
  });
  return {
    ...Object.fromEntries(known),
    browserFamily: read("browserFamily") ?? "chromium",
    profileName: read("profileName") ?? name,
    profileLabel: read("profileLabel") ?? name,
    profilePath: read("profilePath") ?? path,
  };
}
