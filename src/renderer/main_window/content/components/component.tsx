/*
 * Draws what a component of a note stands for, from its source text alone: the source is split
 * into type and value, an embed with a readable target becomes the content it refers to, and
 * everything else a name with a link, a described query or the bare value behind it.
 */
import type { ReactNode } from "react";
import { hrefTo } from "../../routing/route.ts";
import type { ContentNode } from "../content-tree.ts";
import { BlockReference } from "../links/block-reference.tsx";
import { ContentLink } from "../links/content-link.tsx";
import type { InternalAddress } from "../links/internal-address.ts";
import { siteOf } from "../links/site-of.ts";
import { describeQuery, readComponent, toSearch } from "./read-component.ts";

interface ComponentProps {
  readonly source: string;
  readonly draw: (nodes: readonly ContentNode[]) => ReactNode;
}

/** What its program would show in the place of a component, as far as the note itself tells. */
export function Component({ source, draw }: ComponentProps) {
  const { type, value } = readComponent(source);
  const target = type.startsWith("embed") ? readTarget(value) : undefined;
  if (target) return <BlockReference target={target} source={source} isEmbedded draw={draw} />;
  // Turns "word-count" into "Word count"; a source without a type is shown whole.
  const name = type ? type[0]!.toUpperCase() + type.slice(1).replaceAll("-", " ") : source;
  const url = /^https?:\/\/\S+/.exec(value)?.[0];
  return (
    <span className="content-component">
      <span>{name}</span>
      {url ? (
        <ContentLink url={url} text="">
          {siteOf(url)}
        </ContentLink>
      ) : (
        value && <span>{type === "query" ? <Query query={value} /> : value}</span>
      )}
    </span>
  );
}

function Query({ query }: { readonly query: string }) {
  // Undefined for a query that a search can't express, such as one with "not": then its
  // description stands without a link.
  const search = toSearch(query);
  const description = describeQuery(query);
  return search ? <a href={hrefTo("/search", { q: search })}>{description}</a> : description;
}

/** "((id))" or "[[page]]". */
function readTarget(text: string): InternalAddress | undefined {
  // Text that begins with neither form gives no target, and the embed is drawn by its name and
  // value.
  const [, block, page] = /^(?:\(\(([\w-]+)\)\)|\[\[(.+)\]\])/.exec(text) ?? [];
  if (block) return { kind: "block", id: block };
  return page ? { kind: "page", id: page } : undefined;
}
