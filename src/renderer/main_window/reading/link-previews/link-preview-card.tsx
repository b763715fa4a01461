/*
 * Shows what is known of a web page, why the last fetch failed if it did, and a button to fetch
 * it. `LinkPreviewCard` takes the stored preview and the fetching from `useLinkPreview` and hands
 * a known page to `Page`. With `isWanted`, an effect presses the button, so to speak, once the
 * vault has answered that it has nothing.
 */
import { Globe, RefreshCw } from "lucide-react";
import { useEffect, useEffectEvent } from "react";
import type { LinkPreviewStatus } from "../../../../../shared/data-grid/ui-block.ts";
import type { LinkPreview } from "../../../../../shared/link-previews/link-preview.ts";
import { useStore } from "../../bridge/store.ts";
import { withoutOverrides } from "../../content/content-tree.ts";
import { siteOf } from "../../content/links/site-of.ts";
import { formatDay } from "../../formats/times.ts";
import { Button } from "../../primitives/button.tsx";
import { featureFlags } from "../../queries/feature-flags.ts";
import { PreviewPicture } from "./preview-picture.tsx";
import { useLinkPreview } from "./use-link-preview.ts";

interface LinkPreviewCardProps {
  readonly url: string;
  /** The user has asked for the page already. */
  readonly isWanted?: boolean;
}

/**
 * The type asks for a sentence for every status but "ready", so a new status doesn't compile until
 * it has one here.
 */
const FAILURES: Readonly<Record<Exclude<LinkPreviewStatus, "ready">, string>> = {
  not_found: "The page is gone.",
  blocked: "Kestrune fetches no pages from this address.",
  timeout: "The site took too long to answer.",
  unsupported: "There is a file at this address, not a page.",
  error: "The page could not be read.",
};

/** What a web page is about, or the way to find out. */
export function LinkPreviewCard({ url, isWanted = false }: LinkPreviewCardProps) {
  const { preview, isPending, fetchPage, isFetching, isIdle } = useLinkPreview(url);
  // A flag that isn't set counts as off. Stored previews still show then, but nothing can be
  // fetched.
  const isOn = useStore(featureFlags)["link-previews-enabled"] === true;
  // As an effect event, this calls the latest `fetchPage` without being a dependency, so the
  // effect runs when `isLacking` changes and not on each render.
  const fetchWanted = useEffectEvent(() => fetchPage());
  // While the vault is being asked, `preview` is undefined and not null, so nothing is fetched too
  // early. `isIdle` ends with the first fetch, which keeps a failed one from starting again by
  // itself.
  const isLacking = isWanted && isOn && isIdle && preview === null;
  useEffect(() => {
    if (isLacking) fetchWanted();
  }, [isLacking]);
  // This must stay below the hooks, which have to run in the same order on each render.
  if (isPending) return null;
  // What is known of a page stays when it can't be fetched again.
  const isKnown = preview?.status === "ready" || Boolean(preview?.title);
  return (
    <div className="flex flex-col items-start gap-2">
      {preview && isKnown && <Page preview={preview} />}
      <div className="flex flex-wrap items-center gap-x-2 text-sm text-text-tertiary">
        {preview && preview.status !== "ready" && !isFetching && <span>{FAILURES[preview.status]}</span>}
        {preview && isKnown && <span>Fetched on {formatDay(Date.parse(preview.fetchedAt))}</span>}
        {isOn && (
          <Button
            kind={preview ? "quiet" : "normal"}
            size="small"
            icon={preview ? RefreshCw : Globe}
            busy={isFetching}
            onClick={() => fetchPage()}
          >
            {preview ? "Fetch again" : `Fetch a preview from ${siteOf(url)}`}
          </Button>
        )}
      </div>
    </div>
  );
}

/**
 * A page can be "ready" without a title, hence the empty default. Where the site gives no name,
 * one is made from `finalUrl`.
 */
function Page({ preview }: { readonly preview: LinkPreview }) {
  const { title = "", description, siteName, finalUrl, image, favicon } = preview;
  return (
    <article
      aria-label="Preview of the page"
      className="flex w-full flex-wrap overflow-hidden rounded-lg border border-border-default bg-surface-1"
    >
      <PreviewPicture
        uri={image?.localUri}
        alt={image?.alt ?? ""}
        className="h-40 min-w-48 flex-1 object-cover"
      />
      <div dir="auto" className="min-w-0 flex-[2_1_16rem] p-4 wrap-anywhere">
        <p className="flex items-center gap-1.5 text-xs text-text-tertiary">
          <PreviewPicture uri={favicon?.localUri} alt="" className="size-4 rounded-xs" />
          {withoutOverrides(siteName ?? siteOf(finalUrl))}
        </p>
        <p className="mt-1 line-clamp-3 font-medium">{withoutOverrides(title)}</p>
        {description && (
          <p className="mt-1 line-clamp-4 text-sm text-text-secondary">{withoutOverrides(description)}</p>
        )}
      </div>
    </article>
  );
}
