import { BookOpen, LifeBuoy } from "lucide-react";
import { useLocation } from "react-router";
import { useFeedbackStore } from "../../stores/feedback.ts";
import { articleAbout, HelpLink } from "../../ui/help.tsx";
import { Modal } from "../../ui/modal.tsx";
import { FeedbackForm } from "./form.tsx";

export function FeedbackDialog() {
  const { open, kind, closeFeedback } = useFeedbackStore();
  const article = articleAbout(useLocation().pathname) ?? "getting-started";
  return (
    <Modal
      open={open}
      onClose={closeFeedback}
      dismissOnClickOutside
      icon={LifeBuoy}
      title="Help & feedback"
      subtitle="The guide to this page, or a word to a person."
    >
      <HelpLink
        article={article}
        onClick={closeFeedback}
        className="mb-5 flex items-center gap-2.5 rounded-lg border border-line px-3 py-2.5 no-underline! hover:border-edge-strong"
      >
        <BookOpen size={16} className="text-second" />
        Read how this page works
      </HelpLink>
      <FeedbackForm initialKind={kind} onSent={closeFeedback} />
    </Modal>
  );
}
