/** HTML in the Markdown is shown as text. */
import { ArrowUpRight } from "lucide-react";
import type { ReactNode } from "react";
import Markdown, { type Components } from "react-markdown";
import { Link } from "react-router";
import remarkGfm from "remark-gfm";
import { ExternalLink } from "../ui/external-link.tsx";
import { helpAddress } from "../ui/help.tsx";
import type { Article } from "./articles.ts";
import { FeedbackForm } from "./feedback/form.tsx";
import "./article.css";

export const ArticleView = ({ article }: { article: Article }) => (
  <>
    <article className="hv-article">
      <h1 className="text-title">{article.title}</h1>
      <Markdown remarkPlugins={[remarkGfm]} components={ELEMENTS}>
        {article.content}
      </Markdown>
    </article>
    {article.slug === "contact-support" && (
      <div className="mt-6 rounded-lg border border-line p-4">
        <FeedbackForm />
      </div>
    )}
  </>
);

const ELEMENTS: Components = {
  a: ({ href, children }) => <ArticleLink href={href}>{children}</ArticleLink>,
  table: ({ children }) => (
    <div className="overflow-x-auto">
      <table>{children}</table>
    </div>
  ),
};

function ArticleLink({ href = "", children }: { href?: string; children: ReactNode }) {
  if (!href.startsWith("/")) {
    return (
      <ExternalLink href={href}>
        {children}
        <ArrowUpRight size={12} className="ml-0.5 inline" />
      </ExternalLink>
    );
  }
  const article = /^\/help\/([a-z0-9-]+)$/.exec(href)?.[1];
  return <Link to={article ? helpAddress(article) : href}>{children}</Link>;
}
