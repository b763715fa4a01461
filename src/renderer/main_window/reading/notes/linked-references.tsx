/*
 * Lists below a page the blocks elsewhere that name it, each with a link to its place and its
 * content. findReferences does the searching, and this component caches its result and draws it in
 * a section that folds.
 */
import { useQuery } from "@tanstack/react-query";
import { BlockContent } from "../../content/block-content.tsx";
import { useContentScope } from "../../content/content-scope.ts";
import { formatCount } from "../../formats/numbers.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { placeOfBlock } from "../place-of-block.ts";
import { findReferences } from "./find-references.ts";

interface LinkedReferencesProps {
  readonly id: number;
  readonly name: string;
  /** Many pages hold nothing else. */
  readonly isOpen: boolean;
}

/** What other pages of an outline say about one. */
export function LinkedReferences({ id, name, isOpen }: LinkedReferencesProps) {
  const scope = useContentScope();
  // The name is part of the key because the search goes by it: a renamed page is searched for
  // anew. While loading, after a failure or without a scope, the list is empty and nothing is
  // drawn.
  const { data: references = [] } = useQuery({
    queryKey: [QueryFamily.CONTENT, scope?.vaultId, "references", id, name],
    enabled: scope !== null,
    // The assertion relies on enabled above, which holds the query back while the scope is null.
    queryFn: () => findReferences(scope!, { id, name }),
  });
  if (references.length === 0) return null;
  const count = references.length === 1 ? "1 reference" : `${formatCount(references.length)} references`;
  return (
    <details open={isOpen} className="mt-3">
      <summary className="cursor-default text-sm text-text-secondary hover:text-text-primary">
        {count} to this page
      </summary>
      <ul className="mt-2 mb-4 flex flex-col gap-3 border-border-default border-l-2 pl-4">
        {references.map(({ block, title, text }) => (
          <li key={block._id}>
            <a href={placeOfBlock(block)} className="text-text-link text-xs hover:underline">
              {title}
            </a>
            <BlockContent content={text} />
          </li>
        ))}
      </ul>
    </details>
  );
}
