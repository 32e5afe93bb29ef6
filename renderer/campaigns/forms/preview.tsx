/** The service draws the page, so that visitors see the same. */
import { useEffect, useRef, useState } from "react";
import type { LeadFormFields } from "../../../domain/api/campaigns/forms.ts";
import { apiClient } from "../../api/client.ts";
import { useDebounced } from "../../ui/use-debounced.ts";
import { useLoad } from "../../ui/use-load.ts";

interface FormPreviewFrameProps {
  id: string;
  draft: LeadFormFields;
}

export function FormPreviewFrame({ id, draft }: FormPreviewFrameProps) {
  const { title, intro, fields, submit_label, style } = draft;
  const text = useDebounced(JSON.stringify({ title, intro, fields, submit_label, style }));
  const load = useLoad(() => apiClient.forms.preview(id, JSON.parse(text)), [id, text], {
    keep: true,
  });
  const frame = useRef<HTMLIFrameElement>(null);
  const [isReady, setReady] = useState(false);
  const html = load.state === "loaded" ? load.value.html : "";
  useEffect(() => {
    const page = frame.current?.contentDocument;
    // Replaces only the content, so that the page keeps its scroll position.
    if (isReady && page) page.documentElement.innerHTML = html;
  }, [isReady, html]);
  const error = load.state === "loading" ? undefined : load.error;
  return (
    <>
      {error && (
        <p role="alert" className="px-5 pb-2 text-danger text-small">
          {error}
        </p>
      )}
      <iframe
        ref={frame}
        title="Preview of the form"
        // The page can't run scripts, submit the form or open links.
        sandbox="allow-same-origin"
        srcDoc="<!doctype html>"
        onLoad={() => setReady(true)}
        className="min-h-0 w-full flex-1 border-line border-t [color-scheme:light] max-lg:h-160 max-lg:flex-none"
      />
    </>
  );
}
