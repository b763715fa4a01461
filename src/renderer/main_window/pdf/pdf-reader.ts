/*
 * Wraps the pdf.js viewer and tells its progress through one store. The constructor connects
 * viewer, links and search over one event bus, listens to it, and then starts loading. Methods
 * pass wishes on to pdf.js, and page, scale and matches come back as events that are merged into
 * the state. A reader shows one document, and close ends it.
 */
import { AnnotationMode, GlobalWorkerOptions, getDocument, type PDFDocumentLoadingTask } from "pdfjs-dist";
import rendererAddress from "pdfjs-dist/build/pdf.renderer.min.mjs?url";
import workerAddress from "pdfjs-dist/build/pdf.worker.min.mjs?url";
import { EventBus, PDFFindController, PDFLinkService, PDFViewer } from "pdfjs-dist/web/pdf_viewer.mjs";
import { canOpenAddress } from "../../../../shared/can-open-address.ts";
import { Store } from "../bridge/store.ts";
import { openAddress } from "../content/links/open-address.ts";
import { PdfData, repairIcons } from "./pdf-data.ts";

// Set as the module loads, and so before any reader calls getDocument.
GlobalWorkerOptions.workerSrc = workerAddress;
GlobalWorkerOptions.rendererSrc = rendererAddress;

export interface PdfState {
  readonly phase: "loading" | "locked" | "open" | "failed";
  readonly error?: unknown;
  /** A password was given, and it was not the right one. */
  readonly isWrongPassword?: boolean;
  readonly page: number;
  /**
   * 0 until the document is open, which goTo takes as the sign to wait.
   */
  readonly pageCount: number;
  /** 1 is the size on paper. */
  readonly scale: number;
  /** Of the text that is looked for. */
  readonly matches?: { readonly current: number; readonly total: number } | undefined;
}

const WRONG_PASSWORD = 2;

/** Shows a document in an element of the page. Scripts in documents never run. */
export class PdfReader {
  readonly state = new Store<PdfState>({ phase: "loading", page: 1, pageCount: 0, scale: 1 });
  readonly #events = new EventBus();
  /**
   * Fields are set up in this order, and the links need the event bus.
   */
  readonly #links = new SafeLinks({ eventBus: this.#events });
  readonly #viewer: PDFViewer;
  readonly #task: PDFDocumentLoadingTask;
  /**
   * Set each time pdf.js asks for a password, which it does again after a wrong one.
   */
  #unlock: ((password: string) => void) | undefined;
  /** Until there are pages. */
  #wantedPage = 1;

  /** The container scrolls, and holds one element for the pages. */
  constructor(container: HTMLDivElement, address: string) {
    this.#viewer = new PDFViewer({
      container,
      eventBus: this.#events,
      linkService: this.#links,
      findController: new PDFFindController({ eventBus: this.#events, linkService: this.#links }),
      annotationMode: AnnotationMode.ENABLE,
      removePageBorders: true,
    });
    // Viewer and links need each other: the viewer takes the links when it is made, and they can
    // learn of it only afterwards.
    this.#links.setViewer(this.#viewer);
    // Listening starts before loading, so that no event is missed.
    this.#follow();
    // With useWorkerFetch off, the extra files are fetched through PdfData, which knows their
    // built addresses, and not by the worker itself.
    this.#task = getDocument({ url: address, BinaryDataFactory: PdfData, useWorkerFetch: false });
    this.#task.onPassword = (unlock: (password: string) => void, reason: number) => {
      this.#unlock = unlock;
      // The first request comes with reason 1, so isWrongPassword is false. After a wrong password
      // the reason is 2, and it becomes true.
      this.#tell({ phase: "locked", isWrongPassword: reason === WRONG_PASSWORD });
    };
    // A constructor can't wait. Failures are caught inside and reach the state, so no rejection is
    // lost.
    void this.#open();
  }

  unlock(password: string): void {
    this.#tell({ phase: "loading" });
    this.#viewer.container.focus();
    this.#unlock?.(password);
  }

  goTo(page: number): void {
    const { pageCount } = this.state.value;
    // Kept for the time before there are pages, when nothing else happens here. The "pagesinit"
    // listener then goes there.
    this.#wantedPage = page;
    // Of 12 pages, 0 leads to page 1 and 40 to page 12. The state changes only when "pagechanging"
    // answers.
    if (pageCount > 0) this.#viewer.currentPageNumber = Math.min(Math.max(1, page), pageCount);
  }

  zoom(change: "in" | "out" | "fit"): void {
    if (change === "in") this.#viewer.increaseScale();
    else if (change === "out") this.#viewer.decreaseScale();
    else this.#viewer.currentScaleValue = "auto";
  }

  /** Marks all places that hold the text, and goes to the first one behind the page's top. */
  find(query: string): void {
    // The event below goes out for an empty text too, as pdf.js must hear that the earlier one no
    // longer counts.
    if (query === "") this.#tell({ matches: undefined });
    this.#events.dispatch("find", { ...FIND, source: this, type: "", query });
  }

  findNext(query: string, direction: "forward" | "back"): void {
    const findPrevious = direction === "back";
    // "again" steps on from the present match instead of beginning anew. findPrevious has to
    // follow the spread, or the default false would win.
    this.#events.dispatch("find", { ...FIND, source: this, type: "again", query, findPrevious });
  }

  close(): void {
    // The viewer lets go of the document before it is destroyed, and so asks it for no more pages.
    // The cast is needed because the declared type has no null.
    this.#viewer.setDocument(null as never);
    this.#links.setDocument(null);
    void this.#task.destroy();
  }

  async #open(): Promise<void> {
    try {
      const pages = await this.#task.promise;
      this.#viewer.setDocument(pages);
      this.#links.setDocument(pages);
      // "pagesinit" comes only after the first page was fetched, so the count is already known
      // when its listener calls goTo.
      this.#tell({ phase: "open", pageCount: pages.numPages });
    } catch (error) {
      // Closing during loading makes the promise reject as well, and that is no failure to show.
      if (!this.#task.destroyed) this.#tell({ phase: "failed", error });
    }
  }

  #follow(): void {
    this.#events.on("pagesinit", () => {
      // From this event on the pages can take a scale and a position.
      this.zoom("fit");
      if (this.#wantedPage > 1) this.goTo(this.#wantedPage);
    });
    this.#events.on("pagechanging", ({ pageNumber }: { pageNumber: number }) =>
      this.#tell({ page: pageNumber }),
    );
    this.#events.on("scalechanging", ({ scale }: { scale: number }) => this.#tell({ scale }));
    this.#events.on("annotationlayerrendered", ({ source }: { source: { div: HTMLElement } }) =>
      repairIcons(source.div),
    );
    // pdf.js sends the count with both events: while it is still searching the pages, and when the
    // search changes its state.
    const hearMatches = ({ matchesCount }: { matchesCount: PdfState["matches"] }) =>
      this.#tell({ matches: matchesCount });
    this.#events.on("updatefindmatchescount", hearMatches);
    this.#events.on("updatefindcontrolstate", hearMatches);
  }

  #tell(news: Partial<PdfState>): void {
    // Fields that are not named keep their value, so page and scale outlast a change of phase. An
    // explicit undefined does overwrite, which is how find clears the matches.
    this.state.set((state) => ({ ...state, ...news }));
  }
}

const FIND = { caseSensitive: false, entireWord: false, highlightAll: true, findPrevious: false };

/** Links of a document behave like all others: they say where they lead, and open outside of the window. */
class SafeLinks extends PDFLinkService {
  override addLinkAttributes(link: HTMLAnchorElement, url: string): void {
    // A refused address gets neither href nor listeners here, and the inherited method isn't
    // called for it either.
    if (!canOpenAddress(url)) return;
    link.href = url;
    link.title = url;
    const open = (event: MouseEvent) => {
      event.preventDefault();
      // "auxclick" also comes from the right button, number 2, which must open nothing. 0 and 1
      // are the main and the middle one.
      if (event.button < 2) openAddress(url);
    };
    link.addEventListener("click", open);
    // The middle button fires no "click", so both events are needed.
    link.addEventListener("auxclick", open);
  }
}
