import type { MediaEvent } from "./inbound-event.ts";

interface PendingAlbum {
  readonly sessionKey: string;
  /** The first part, with the attachments of all. */
  readonly event: MediaEvent;
  readonly timer: NodeJS.Timeout;
}

/** Telegram sends each picture of an album by itself: here they come together again. */
export class AlbumBuffer {
  readonly #timeoutMs: number;
  readonly #onReady: (sessionKey: string, event: MediaEvent) => void;
  readonly #albums = new Map<string, PendingAlbum>();

  constructor(timeoutMs: number, onReady: (sessionKey: string, event: MediaEvent) => void) {
    this.#timeoutMs = timeoutMs;
    this.#onReady = onReady;
  }

  get pendingCount(): number {
    return this.#albums.size;
  }

  process(sessionKey: string, event: MediaEvent): void {
    const { mediaGroupId } = event;
    const album = mediaGroupId === undefined ? undefined : this.#albums.get(mediaGroupId);
    if (mediaGroupId === undefined) {
      this.#onReady(sessionKey, event);
    } else if (album) {
      const attachments = [...album.event.attachments, ...event.attachments];
      this.#albums.set(mediaGroupId, { ...album, event: { ...album.event, attachments } });
    } else {
      const timer = setTimeout(() => this.#release(mediaGroupId), this.#timeoutMs);
      this.#albums.set(mediaGroupId, { sessionKey, event, timer });
    }
  }

  flushAll(): void {
    for (const mediaGroupId of Array.from(this.#albums.keys())) this.#release(mediaGroupId);
  }

  /** Drops the albums that are still incomplete. */
  dispose(): void {
    for (const { timer } of this.#albums.values()) clearTimeout(timer);
    this.#albums.clear();
  }

  #release(mediaGroupId: string): void {
    const album = this.#albums.get(mediaGroupId);
    if (!album) return;
    clearTimeout(album.timer);
    this.#albums.delete(mediaGroupId);
    this.#onReady(album.sessionKey, album.event);
  }
}
