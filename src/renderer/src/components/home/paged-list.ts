import { computed, ref, type Ref } from 'vue';

/** Pixels from the end at which the next page comes. */
const NEAR_END = 140;
/** What is scarcely longer than its area does not scroll: there the button asks for more. */
const SCROLLABLE_FROM = 8;

/** A long list that shows its first page, and grows when its scrolling area nears the end. */
export function usePagedList<Item>(
  items: () => readonly Item[],
  pageSize: number,
  scroller: Readonly<Ref<HTMLElement | null>>,
) {
  const visibleCount = ref(pageSize);
  const shown = computed(() => items().slice(0, visibleCount.value));
  const hasMore = computed(() => visibleCount.value < items().length);

  function showMore() {
    if (hasMore.value) visibleCount.value += pageSize;
  }

  return {
    shown,
    hasMore,
    showMore,
    showMoreNearEnd() {
      const { scrollTop, clientHeight, scrollHeight } = scroller.value!;
      if (scrollHeight - clientHeight <= SCROLLABLE_FROM) return;
      if (scrollTop + clientHeight >= scrollHeight - NEAR_END) showMore();
    },
    showFirstPage() {
      visibleCount.value = pageSize;
      scroller.value?.scrollTo({ top: 0 });
    },
  };
}
