/** Who has yielded it asks a person, and who claims it has got all answers. */
export type Place = "holds" | "yielded" | "claims" | "left";

/** The floor as one job knows it. */
export interface Speaker {
  /** To be called when a person is asked. */
  yield(): void;
  /** To be called when nobody is asked any more. */
  claim(): void;
  /** Resolves when the job may call its model: at once, unless it has yielded the floor or the application ends. */
  whenHeld(): Promise<void>;
  readonly place: Place;
  /** For the end of the job. What it still says changes nothing. */
  leave(): void;
}

/**
 * Lets one answer after the other call its model, so that a model on this computer never serves two.
 *
 * An answer that asks a person may stand still for a day. So it yields the floor:
 * - Others are answered meanwhile. Only later messages of its own conversation wait for it, which the job manager sees to.
 * - When all that it asked is decided, it claims the floor. What was allowed is done at once, without the model. The answer
 *   goes on as soon as the one that runs has ended or asks as well. Those who claim come before new answers, in their order.
 * - Another question withdraws the claim, until that is decided too. Of several questions at once, the last one counts.
 * - Whoever cancels an answer, or deletes its conversation, withdraws its questions. It ends without the floor.
 * - The end of the application withdraws them as well. Nobody calls their model any more then, or it would read that the
 *   person has refused, or that tools fail which have ended already. At the next start the answer begins anew and asks
 *   again, however often that happens; only what has already changed something isn't repeated, but explained.
 */
export class Floor {
  readonly #places: number;
  readonly #holders = new Set<object>();
  /** In their order, with what lets each go on. */
  readonly #claims = new Map<object, () => void>();
  #opening = Promise.withResolvers<void>();
  #isOpen = false;

  constructor(places: number) {
    this.#places = places;
  }

  /** Whether another job may begin. */
  get isFree(): boolean {
    return this.#holders.size < this.#places;
  }

  open(): void {
    this.#isOpen = true;
    this.#opening.resolve();
    this.#passOn();
  }

  /** Whoever holds the floor keeps it, but stands still before the next call of a model. Nobody gets it back. */
  close(): void {
    if (this.#isOpen) this.#opening = Promise.withResolvers();
    this.#isOpen = false;
  }

  /** For a job that begins. */
  enter(): Speaker {
    const speaker = {};
    let place: Place = "holds";
    let regained = Promise.withResolvers<void>();
    regained.resolve();
    this.#holders.add(speaker);
    const move = (to: Place) => {
      place = to;
      this.#holders.delete(speaker);
      this.#claims.delete(speaker);
    };
    return {
      yield: () => {
        if (place === "left") return;
        if (place === "holds") regained = Promise.withResolvers();
        move("yielded");
        this.#passOn();
      },
      claim: () => {
        if (place !== "yielded") return;
        move("claims");
        this.#claims.set(speaker, () => {
          place = "holds";
          regained.resolve();
        });
        this.#passOn();
      },
      whenHeld: async () => {
        await regained.promise;
        await this.#opening.promise;
      },
      get place() {
        return place;
      },
      leave: () => {
        move("left");
        regained.resolve();
        this.#passOn();
      },
    };
  }

  #passOn(): void {
    for (const [speaker, goOn] of this.#claims) {
      if (!this.#isOpen || !this.isFree) return;
      this.#claims.delete(speaker);
      this.#holders.add(speaker);
      goOn();
    }
  }
}
