import { useLayoutEffect } from "react";
import { useParams } from "react-router";
import { apiClient } from "../../api/client.ts";
import { nullIfMissing, RecordAbsent } from "../../records/page/absent.tsx";
import { BackLink } from "../../records/page/back-link.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { prepareToOpen } from "../pdf/open.ts";
import { TEMPLATES, TemplateEditor } from "./editor.tsx";

export function TemplatePage() {
  const { id = "new" } = useParams();
  return id === "new" ? (
    <TemplateEditor key={id} stored={null} />
  ) : (
    <ExistingTemplate key={id} id={id} />
  );
}

function ExistingTemplate({ id }: { id: string }) {
  useLayoutEffect(prepareToOpen, []);
  const load = useLoad(async () => {
    const { get, pdf } = apiClient.documents.templates;
    const [template, file] = await Promise.all([nullIfMissing(get(id)), nullIfMissing(pdf(id))]);
    return template && file && { template, pdf: file };
  }, []);
  if (load.state === "loaded" && load.value) return <TemplateEditor stored={load.value} />;
  return (
    <div className="px-(--content-inset) py-4">
      <BackLink {...TEMPLATES} />
      <RecordAbsent load={load} noun="template" list={{ to: TEMPLATES.to, name: "templates" }} />
    </div>
  );
}
