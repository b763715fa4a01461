/** What others need of the subsystem that makes previews of web pages. */
export interface LinkPreviewSubsystem {
  /** Without a vault, the preview belongs to the active one. */
  handleGenerate(request: {
    readonly sourceUrl: string;
    /** Fetches the page even when there is a preview already. */
    readonly refresh: boolean;
    readonly includeRawMetadata: boolean;
    readonly downloadImages: boolean;
    readonly vaultId?: string;
  }): Promise<{ readonly preview: LinkPreview }>;
}

export interface LinkPreview {
  /** "ready" for a preview that can be shown. */
  readonly status: string;
  readonly errorCode?: string | null;
  readonly canonicalUrl?: string | null;
  readonly finalUrl?: string | null;
  readonly title?: string | null;
  readonly description?: string | null;
  readonly siteName?: string | null;
  /** Local addresses that a window can load. */
  readonly image?: { readonly localUri?: string | null; readonly mimeType?: string | null } | null;
  readonly favicon?: { readonly localUri?: string | null } | null;
}
