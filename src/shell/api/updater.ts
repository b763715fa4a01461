import type { Subscribe } from "./notice.ts";

export interface UpdaterNotices {
  /** A newer release was found and is being downloaded. */
  available: { readonly releaseName?: string };
  "not-available": undefined;
  downloaded: { readonly releaseName?: string };
  error: { readonly message: string };
}

/** Replaces an installed application by a newer release. */
export interface ShellUpdater {
  /** Returns at once; notices tell what is found. */
  check(): void;
  /** Ends the application, installs the downloaded release and starts that. */
  quitAndInstall(): void;
  readonly on: Subscribe<UpdaterNotices>;
}
