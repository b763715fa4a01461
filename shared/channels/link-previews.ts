/** What the window asks of link previews. The requests and answers stand in `shared/link-previews/`. */
export const LinkPreviewIpcChannel = {
  GENERATE: "link-preview:generate",
  GET: "link-preview:get",
  CLEAR_CACHE: "link-preview:clear-cache",
} as const;

export const LinkPreviewEvent = {
  SERVICE_INITIALIZED: "link-preview:service-initialized",
  STORED: "link-preview:stored",
  FAILED: "link-preview:failed",
  CACHE_INVALIDATED: "link-preview:cache-invalidated",
  CACHE_ACTIVITY: "link-preview:cache-activity",
} as const;

/** What the window hears by itself. */
export const LinkPreviewRendererChannel = {
  /** A page or picture is being fetched, with a `SiteAsked`. */
  SITE_ASKED: "link-preview:site-asked",
} as const;

export interface SiteAsked {
  /** The name of the computer that is asked. */
  readonly host: string;
}

/** What `CACHE_INVALIDATE` calls the previews of a vault. */
export const LINK_PREVIEWS_ENTITY = "link-previews";
