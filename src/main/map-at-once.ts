/** The answers are in the order of the items; so many are worked on at a time. */
export async function mapAtOnce<Item, Answer>(
  items: readonly Item[],
  atOnce: number,
  run: (item: Item) => Promise<Answer>,
): Promise<Answer[]> {
  const answers = new Array<Answer>(items.length);
  let next = 0;
  const work = async () => {
    while (next < items.length) {
      const mine = next++;
      answers[mine] = await run(items[mine]);
    }
  };
  await Promise.all(Array.from({ length: atOnce }, work));
  return answers;
}
