/** The profile that the bookmarks are from, as far as it is known. */
export interface ChromiumProfileMetadata {
  readonly discoveryId?: string;
  readonly browserId?: string;
  readonly browserLabel?: string;
  readonly channel?: string;
  readonly userDataPath?: string;
  readonly browserFamily: string;
  readonly profileName: string;
  readonly profileLabel: string;
  readonly profilePath: string;
}

const WITHOUT_DEFAULT = ["discoveryId", "browserId", "browserLabel", "channel", "userDataPath"] as const;

/** What the settings of the import tell of the profile, or else its folder. */
export function readProfileMetadata(
  settings: Readonly<Record<string, unknown>> = {},
  path: string,
  name: string,
): ChromiumProfileMetadata {
  const read = (field: keyof ChromiumProfileMetadata) => {
    const value = settings[field];
    return typeof value === "string" && value !== "" ? value : undefined;
  };
  const known = WITHOUT_DEFAULT.map((field) => [field, read(field)] as const);
  return {
    ...Object.fromEntries(known.filter(([, value]) => value !== undefined)),
    browserFamily: read("browserFamily") ?? "chromium",
    profileName: read("profileName") ?? name,
    profileLabel: read("profileLabel") ?? name,
    profilePath: read("profilePath") ?? path,
  };
}
