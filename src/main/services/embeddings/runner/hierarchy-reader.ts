import { parseRecord } from "../../../../../shared/values.ts";
import { Pages } from "../../../libs/pages.ts";
import type { EmbeddedBlock, HierarchyAncestor, HierarchyContext } from "./embedding-text-context.ts";

type KnownAncestor = Omit<HierarchyAncestor, "level">;

const KEPT_ANCESTORS = 2000;

/** Looks up where blocks stand. Neighbours share their ancestors, so the last ones are kept: a page of them at most. */
export class HierarchyReader {
  readonly #findBlock: (sourceUid: string) => EmbeddedBlock | undefined;
  readonly #kept = new Map<string, KnownAncestor | null>();
  readonly #page = new Pages<{ readonly ancestor: KnownAncestor | null }>(KEPT_ANCESTORS);

  constructor(findBlock: (sourceUid: string) => EmbeddedBlock | undefined) {
    this.#findBlock = findBlock;
  }

  /** `idPath` is the JSON list of a block's ancestors, its root first. Ancestors that are gone are passed over. */
  readHierarchyContext(idPath: string | null): HierarchyContext {
    const path: string[] = JSON.parse(idPath ?? "[]");
    const idPathAncestors = path
      .map((sourceUid, index) => ({ ancestor: this.#find(sourceUid), level: index + 1 }))
      .flatMap(({ ancestor, level }) => (ancestor ? [{ ...ancestor, level }] : []))
      .reverse();
    return { idPathAncestors, boundaryChain: idPathAncestors.filter(({ is_boundary }) => is_boundary === 1) };
  }

  #find(sourceUid: string): KnownAncestor | null {
    const kept = this.#kept.get(sourceUid);
    if (kept !== undefined) return kept;
    const block = this.#findBlock(sourceUid);
    const ancestor = block ? { ...block, parsedMeta: parseRecord(block.metadata) ?? {} } : null;
    if (this.#page.add({ ancestor })) this.#kept.clear();
    this.#kept.set(sourceUid, ancestor);
    return ancestor;
  }
}
