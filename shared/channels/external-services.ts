/** What the window asks that only a server elsewhere can tell. */
export const ExternalServiceIpcChannel = {
  /** With an address; answers a `LegacyLinkPreviewResponse`, a kept one if there is one. */
  FETCH_LINK_PREVIEW: "fetch-link-preview",
  /** Whether there is a feed of release notes. Asks no server. */
  HAS_RELEASE_NOTES: "has-release-notes",
  /** Answers a list of `ReleaseNote`, or a `ReleaseNotesFailure`. */
  FETCH_RELEASE_NOTES: "fetch-release-notes",
  /** As `FETCH_LINK_PREVIEW`, but always fetched anew. */
  FETCH_LIVE_PREVIEW: "fetch-live-preview",
} as const;

export type LegacyLinkPreviewResponse =
  | { readonly error: string }
  | {
      readonly url: string;
      readonly title: string;
      readonly description: string;
      readonly images: readonly string[];
      readonly videos: readonly string[];
      readonly contentType?: string;
      readonly favicons: readonly string[];
      readonly siteName?: string | null;
    };

export interface ReleaseNote {
  readonly id: string | number;
  readonly tag_name: string;
  readonly name: string | null;
  /** Markdown. */
  readonly body: string;
  readonly html_url: string;
  /** ISO 8601. */
  readonly published_at: string | null;
  readonly prerelease: boolean;
}

export interface ReleaseNotesFailure {
  readonly status: false;
  readonly message: string;
  readonly httpStatus?: number;
}
