import { openAddress } from "../../content/links/open-address.ts";

/** Leads to where files of such models can be had. */
export const ModelSource = ({ search }: { search: string }) => (
  <button
    type="button"
    className="text-text-link underline underline-offset-2"
    onClick={() => openAddress(`https://huggingface.co/models?search=${encodeURIComponent(search)}`)}
  >
    Find one on the internet
  </button>
);
