import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { messageOf } from "../../libs/message-of.ts";
import { openNotification, type ShownNotification } from "../dialogs/show-notification.ts";
import { LongWorkNotices } from "./long-work-notices.ts";
import { QuestionNotice } from "./question-notice.ts";

/** Names who asks or which source it concerns, and nothing that was said or read: others may look at the screen. */
export interface AttentionNotice {
  readonly title: string;
  readonly body: string;
  /** Where a click leads: an address of the application's own scheme. */
  readonly link: string;
}

export interface AttentionParts {
  readonly eventBus: Pick<CentralEventBus, "subscribe">;
  /** Brings the main window to the front, and shows there what the address names. */
  readonly openLink: (link: string) => Promise<void>;
  readonly findAgentName: (agentId: string) => Promise<string | undefined>;
}

const logger = OTelLoggerFactory.getLogger("kestrune.window.attention");

/** While another program is in front, has the system tell what waits for the person and what has ended. */
export class Attention {
  readonly #openLink: AttentionParts["openLink"];
  readonly #questions: QuestionNotice;
  readonly #work: LongWorkNotices;

  constructor({ eventBus, openLink, findAgentName }: AttentionParts) {
    this.#openLink = openLink;
    const show = (notice: AttentionNotice) => this.#show(notice);
    this.#questions = new QuestionNotice({ eventBus, findAgentName, show });
    this.#work = new LongWorkNotices({ eventBus, findAgentName, show });
  }

  shutdown(): void {
    this.#questions.shutdown();
    this.#work.shutdown();
  }

  #show({ link, ...texts }: AttentionNotice): ShownNotification | undefined {
    const { notifications, windows } = getPlatformShell();
    if (!notifications.isSupported() || windows.all().some((window) => window.isFocused())) return undefined;
    return openNotification({ ...texts, onClick: () => void this.#follow(link) });
  }

  async #follow(link: string): Promise<void> {
    try {
      await this.#openLink(link);
    } catch (error) {
      logger.warn("A notification led nowhere", { link, error: messageOf(error) });
    }
  }
}
