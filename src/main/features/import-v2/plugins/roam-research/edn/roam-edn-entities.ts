import { IdPlaces } from "../entities/id-places.ts";
import { PackedBlocks } from "./packed-blocks.ts";
import type { RoamEdnEntity } from "./roam-edn-entity.ts";

export const NO_PARENT = -1;

/** The entities of a graph, in the order in which its backup begins them. A place is that of an entity in this order. */
export class RoamEdnEntities {
  readonly #places = new IdPlaces();
  readonly #uids: (string | undefined)[] = [];
  readonly #blocks = new PackedBlocks();
  /** Where what each entity has in common with blocks is packed. */
  readonly #packedAt: number[] = [];
  /** Pages, users and whatever else is no plain block, by their places. */
  readonly #others = new Map<number, RoamEdnEntity>();

  get size(): number {
    return this.#uids.length;
  }

  /** Adds an entity, or puts it in the place that it had. */
  keep(entity: RoamEdnEntity): void {
    const place = this.placeOf(entity.eid) ?? this.#places.add(entity.eid);
    this.#uids[place] = entity.uid;
    this.#packedAt[place] = this.#blocks.add(entity);
    if (!isPlainBlock(entity)) this.#others.set(place, entity);
  }

  placeOf(eid: number): number | undefined {
    return this.#places.placeOf(eid);
  }

  get(eid: number): RoamEdnEntity | undefined {
    const place = this.placeOf(eid);
    return place === undefined ? undefined : this.at(place);
  }

  at(place: number): RoamEdnEntity {
    const other = this.#others.get(place);
    if (other) return other;
    const block = this.#blocks.get(this.#packedAt[place]!, this.#places.ids[place]!);
    block.uid = this.#uids[place];
    return block;
  }

  /** In their order. */
  listOthers(): readonly RoamEdnEntity[] {
    const places = [...this.#others.keys()].sort((one, other) => one - other);
    return places.map((place) => this.#others.get(place)!);
  }

  uidAt(place: number): string | undefined {
    return this.#uids[place];
  }

  titleAt(place: number): string | undefined {
    return this.#others.get(place)?.title;
  }

  /** The place of each entity's parent, by its own; `NO_PARENT` for those that nobody has among their children. */
  findParents(): Int32Array {
    const parents = new Int32Array(this.size).fill(NO_PARENT);
    const link = (eid: number, parent: number) => {
      const child = this.placeOf(eid);
      if (child !== undefined) parents[child] = parent;
    };
    for (let place = 0; place < this.size; place += 1) {
      this.#blocks.visitChildren(this.#packedAt[place]!, link, place);
    }
    return parents;
  }

  /** Whether a block may have a row in the table. */
  isCompleteAt(place: number): boolean {
    return Boolean(this.#uids[place]) && this.#blocks.isComplete(this.#packedAt[place]!);
  }
}

const isPlainBlock = ({ title, graphName, userUid, userDisplayName, viewType }: RoamEdnEntity): boolean =>
  (title ?? graphName ?? userUid ?? userDisplayName ?? viewType) === undefined;
