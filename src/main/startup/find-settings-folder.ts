import { posix, win32 } from "node:path";

export interface Account {
  readonly platform: NodeJS.Platform;
  readonly environment: Readonly<Record<string, string | undefined>>;
  readonly home: string;
}

/** Where the programs of this account keep their settings and data. */
export function findSettingsFolder({ platform, environment, home }: Account): string {
  if (platform === "darwin") return posix.join(home, "Library/Application Support");
  if (platform === "win32") return environment.APPDATA || win32.join(home, "AppData\\Roaming");
  const named = environment.XDG_CONFIG_HOME;
  // A relative path there counts as none.
  return named && posix.isAbsolute(named) ? named : posix.join(home, ".config");
}
