import { useEffect, useRef } from "react";
import { Link, useNavigate, useSearchParams } from "react-router";
import { classes } from "../ui/classes.ts";
import { helpAddress } from "../ui/help.tsx";
import { SelectInput } from "../ui/input.tsx";
import { ArticleView } from "./article.tsx";
import { allArticles, findArticle } from "./articles.ts";
import { iconOf } from "./icons.ts";

export function HelpCentre() {
  const [query] = useSearchParams();
  const name = query.get("article") ?? "getting-started";
  const article = findArticle(name);
  const top = useRef<HTMLDivElement>(null);
  useEffect(() => {
    top.current?.scrollIntoView();
  }, [article]);
  return (
    <div ref={top} className="flex scroll-mt-5 gap-10 max-xl:flex-col max-xl:gap-5">
      <ArticleList active={article?.slug} />
      <div className="min-w-0 max-w-160 flex-1">
        {article ? (
          <ArticleView article={article} />
        ) : (
          <p className="text-second">Article not found. Try a different one in the sidebar.</p>
        )}
      </div>
    </div>
  );
}

function ArticleList({ active }: { active?: string }) {
  const navigate = useNavigate();
  return (
    <>
      <SelectInput
        aria-label="Articles"
        value={active ?? ""}
        onChange={(event) => navigate(helpAddress(event.target.value))}
        className="xl:hidden"
      >
        {!active && <option value="">Choose an article</option>}
        {allArticles().map(({ slug, title }) => (
          <option key={slug} value={slug}>
            {title}
          </option>
        ))}
      </SelectInput>
      <nav
        aria-label="Articles"
        className="sticky top-5 max-h-[calc(100dvh-88px)] w-50 shrink-0 self-start overflow-y-auto [--focus-gap:-2px] max-xl:hidden"
      >
        <h2 className="mb-1 px-2 font-medium text-muted text-small">Articles</h2>
        {allArticles().map(({ slug, title }) => {
          const Icon = iconOf(slug);
          return (
            <Link
              key={slug}
              to={helpAddress(slug)}
              aria-current={slug === active ? "page" : undefined}
              className={classes(
                "flex min-h-7.5 items-center gap-2.5 rounded-md px-2 py-1 font-medium text-second hover:bg-quiet hover:text-ink",
                slug === active && "bg-accent-soft! font-semibold text-ink!",
              )}
            >
              <Icon
                size={14}
                className={classes("shrink-0", slug === active && "text-accent-ink")}
              />
              {title}
            </Link>
          );
        })}
      </nav>
    </>
  );
}
