/*
 * Answers requests for link previews and release notes. A preview request passes the check of its
 * address, then goes to the subsystem found in the container, and the result is converted to the
 * legacy form. Release notes come from an address in the environment. Failures along these paths
 * are returned as objects with `error` or `status: false`, so the window has to look at the answer
 * rather than wait for a rejection.
 */
import {
  ExternalServiceIpcChannel,
  type LegacyLinkPreviewResponse,
  type ReleaseNote,
  type ReleaseNotesFailure,
} from "../../../../../shared/channels/external-services.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { BaseIpcHandler } from "../../../core/events/base-ipc-handler.ts";
import {
  type HandlerConfig,
  HandlerDomain,
  type HandlerMetadata,
} from "../../../core/events/handler-family.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { LinkPreviewSubsystem } from "../../../services/link-previews/link-preview-subsystem.ts";
import { fetchReleaseNotes } from "./fetch-release-notes.ts";
import { toLegacyLinkPreviewResponse } from "./to-legacy-link-preview-response.ts";

/** Answers the window's questions that only a server elsewhere can tell. */
export class ExternalServiceHandlers extends BaseIpcHandler {
  static #instance: ExternalServiceHandlers | undefined;

  readonly domain = HandlerDomain.EXTERNAL_SERVICE;
  readonly logger = OTelLoggerFactory.getLogger("kestrune.handlers.external-service");

  constructor(config: HandlerConfig) {
    super(config);
    this.logger.info("External service handlers initialized");
  }

  static getMetadata(): HandlerMetadata {
    // The preview subsystem is not listed as required; while it is absent, `#fetchPreview` answers
    // with an error.
    return {
      domain: HandlerDomain.EXTERNAL_SERVICE,
      dependencies: [HandlerDomain.SYSTEM],
      requiredServices: [],
    };
  }

  static getInstance(config: HandlerConfig): ExternalServiceHandlers {
    // The config counts only on the first call; later callers get the existing instance whatever
    // they pass. `createInstance` neither reads nor fills this field.
    ExternalServiceHandlers.#instance ??= new ExternalServiceHandlers(config);
    return ExternalServiceHandlers.#instance;
  }

  createInstance(config: HandlerConfig): ExternalServiceHandlers {
    return new ExternalServiceHandlers(config);
  }

  override registerHandlers(): void {
    const channels = ExternalServiceIpcChannel;
    this.registerHandler(channels.FETCH_LINK_PREVIEW, (_event, url) =>
      this.#fetchPreview(url, false, "Failed to fetch link preview"),
    );
    // Tells only that an address is set, not that the feed can be read.
    this.registerHandler(channels.HAS_RELEASE_NOTES, () => Boolean(findReleaseNotesUrl()));
    this.registerHandler(channels.FETCH_RELEASE_NOTES, () => this.#fetchReleaseNotes());
    this.registerHandler(channels.FETCH_LIVE_PREVIEW, (_event, url) =>
      this.#fetchPreview(url, true, "Failed to fetch live preview"),
    );
  }

  /** Looked up at each request: previews work as soon as their subsystem runs. */
  resolveLinkPreviewSubsystem(): LinkPreviewSubsystem | null {
    const container = DIContainer.getInstance();
    // An unbound subsystem gives null without a log entry; one that is bound but cannot be
    // resolved is worth a warning.
    if (!container.hasBinding(ServiceTokens.LinkPreviewSubsystem)) return null;
    try {
      return container.resolve(ServiceTokens.LinkPreviewSubsystem);
    } catch (error) {
      this.logger.warn("Failed to resolve LinkPreviewSubsystem", { error: messageOf(error) });
      return null;
    }
  }

  async #fetchPreview(url: unknown, refresh: boolean, failure: string): Promise<LegacyLinkPreviewResponse> {
    // The value comes from the window with no type assured, so it is checked at runtime. This
    // precedes the lookup, so a bad address gives "Invalid URL" even without a subsystem.
    if (!isValidPreviewUrl(url)) return { error: "Invalid URL" };
    const previews = this.resolveLinkPreviewSubsystem();
    if (!previews) return { error: "Link preview subsystem is not initialized" };
    try {
      const { preview } = await previews.handleGenerate({
        sourceUrl: url,
        refresh,
        includeRawMetadata: false,
        downloadImages: true,
      });
      return toLegacyLinkPreviewResponse(preview);
    } catch (error) {
      this.logger.error(failure, { error: messageOf(error) });
      // The window gets the message of the error itself; the text in `failure` goes to the log
      // only.
      return { error: messageOf(error) };
    }
  }

  async #fetchReleaseNotes(): Promise<ReleaseNote[] | ReleaseNotesFailure> {
    // Read outside the try so that the catch can log it too.
    const url = findReleaseNotesUrl();
    try {
      if (!url) throw new Error("No feed of release notes is configured");
      this.logger.info("Fetching release notes", { url });
      const notes = await fetchReleaseNotes(url);
      // An array is the sign of success, since `fetchReleaseNotes` returns its failures as an
      // object. Either is passed on to the window.
      if (Array.isArray(notes)) this.logger.info("Release notes fetched", { count: notes.length });
      else this.logger.error("Failed to fetch release notes", { ...notes, url });
      return notes;
    } catch (error) {
      this.logger.error("Unexpected error fetching release notes", { error: messageOf(error), url });
      return { status: false, message: "Failed to load release notes." };
    }
  }
}

const findReleaseNotesUrl = () => process.env.KESTRUNE_RELEASE_NOTES_URL;

function isValidPreviewUrl(url: unknown): url is string {
  return typeof url === "string" && ["http:", "https:"].includes(URL.parse(url)?.protocol ?? "");
}
