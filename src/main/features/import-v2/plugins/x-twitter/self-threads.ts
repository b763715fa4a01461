/** A post by which somebody goes on with one of his own. */
interface SelfReply {
  readonly id: string;
  readonly answers: string;
}

/** Follows the threads in which somebody answers himself. */
export class SelfThreads {
  selfReplyCount = 0;
  readonly #posts: (string | SelfReply)[] = [];

  /** In the order of the archive. `answers` is told only of a reply to oneself. */
  add(id: string, answers: string | undefined): void {
    this.#posts.push(answers ? { id, answers } : id);
    if (answers) this.selfReplyCount += 1;
  }

  /**
   * The lengths of the threads. Of several answers to one post, the first in the archive goes on with it. Posts that the
   * archive repeats don't make another thread.
   */
  measure(): number[] {
    const known = new Set(this.#posts.map(idOf));
    const answers = Map.groupBy(this.#posts.filter(isReply), (reply) => reply.answers);
    const taken = new Set<string>();
    const lengths: number[] = [];
    for (const post of this.#posts) {
      const isStart = answers.has(idOf(post)) && !(isReply(post) && known.has(post.answers));
      if (!isStart || taken.has(idOf(post))) continue;
      let length = 0;
      for (let next: string | SelfReply | undefined = post; next; length += 1) {
        taken.add(idOf(next));
        next = answers.get(idOf(next))?.find(({ id }) => !taken.has(id));
      }
      if (length > 1) lengths.push(length);
    }
    return lengths;
  }
}

const isReply = (post: string | SelfReply): post is SelfReply => typeof post !== "string";
const idOf = (post: string | SelfReply): string => (isReply(post) ? post.id : post);
