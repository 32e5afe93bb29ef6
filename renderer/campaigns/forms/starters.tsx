import { ClipboardList, House, MessageCircle, Search } from "lucide-react";
import { useState } from "react";
import { useNavigate } from "react-router";
import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import { FROM_LIST } from "../../records/page/way-back.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { IconTile, type IconType } from "../../ui/icon.tsx";
import { useLoad } from "../../ui/use-load.ts";

const ICONS: Record<string, IconType | undefined> = {
  "home-valuation": House,
  "buyer-inquiry": Search,
  "contact-me": MessageCircle,
};

export function Starters() {
  const navigate = useNavigate();
  const load = useLoad(async () => (await apiClient.forms.templates()).templates, []);
  const [creating, setCreating] = useState<string | null>(null);

  async function create(template_id: string) {
    setCreating(template_id);
    try {
      const { form } = await apiClient.forms.create({ template_id });
      navigate(`/campaigns/forms/${form.id}`, FROM_LIST);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not create the form."));
      setCreating(null);
    }
  }

  return (
    <section aria-label="Start from" className="shrink-0 px-(--content-inset) pt-4 pb-2">
      <h2 className="mb-2 font-semibold">Start from</h2>
      <div className="grid grid-cols-[repeat(auto-fill,minmax(260px,1fr))] gap-3">
        {load.state === "loaded" &&
          load.value.map(({ id, name, description }) => (
            <button
              key={id}
              type="button"
              disabled={creating !== null}
              onClick={() => create(id)}
              className="flex gap-3 rounded-lg border border-edge p-3 text-left transition-colors not-disabled:hover:border-edge-strong not-disabled:hover:bg-quiet disabled:opacity-40"
            >
              <IconTile icon={ICONS[id] ?? ClipboardList} size={32} colour="purple" />
              <span className="min-w-0">
                <span className="block font-semibold">{creating === id ? "Creating…" : name}</span>
                <span className="block text-second text-small">{description}</span>
              </span>
            </button>
          ))}
      </div>
    </section>
  );
}
