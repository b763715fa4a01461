import { hash } from "node:crypto";

interface NotedConversation {
  readonly id: string;
  readonly createTime: number;
  /** Numbers that stand for the ids of its messages: an export has millions of them. */
  readonly messages: Float64Array;
}

/**
 * Names the blocks of messages. A chat that was branched, or shared and continued, repeats the messages before that with
 * their ids. The oldest conversation that has a message keeps the id as its name, whatever the order of the export.
 */
export class MessageNames {
  readonly #ids = new Set<string>();
  readonly #conversations: NotedConversation[] = [];
  #owners: ReadonlyMap<number, string> | undefined;

  /** All conversations must be noted before the first name is asked for. */
  note(id: string, createTime: number, messageIds: readonly string[]): void {
    this.#ids.add(id);
    this.#conversations.push({ id, createTime, messages: Float64Array.from(messageIds, numberOf) });
  }

  isNoted(id: string): boolean {
    return this.#ids.has(id);
  }

  nameOf(messageId: string, conversationId: string): string {
    this.#owners ??= findOwners(this.#conversations.splice(0));
    const owner = this.#owners.get(numberOf(messageId)) ?? conversationId;
    return owner === conversationId ? messageId : `${messageId}_${conversationId}`;
  }
}

/** The conversations that own the messages which occur more than once. */
function findOwners(conversations: NotedConversation[]): ReadonlyMap<number, string> {
  const repeated = findRepeated(conversations.map(({ messages }) => messages));
  const owners = new Map<number, string>();
  if (repeated.size === 0) return owners;
  conversations.sort((a, b) => a.createTime - b.createTime || (a.id < b.id ? -1 : 1));
  for (const { id, messages } of conversations) {
    for (const message of messages) {
      if (repeated.delete(message)) owners.set(message, id);
    }
  }
  return owners;
}

function findRepeated(lists: readonly Float64Array[]): Set<number> {
  const all = new Float64Array(lists.reduce((length, list) => length + list.length, 0));
  let end = 0;
  for (const list of lists) {
    all.set(list, end);
    end += list.length;
  }
  all.sort();
  return new Set(all.filter((message, index) => message === all[index - 1]));
}

/** Of 52 bits. Should two ids ever share one, a message gets the longer name, and nothing is lost. */
function numberOf(messageId: string): number {
  return Number.parseInt(hash("sha1", messageId).slice(0, 13), 16);
}
