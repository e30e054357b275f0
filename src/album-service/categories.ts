/*
 * Lets the owner of an album add, rename and delete its categories and choose the default one.
 * Ownership is checked before anything is written; requests that bring just a category's id find
 * the album through its row. Changing the default moves the mark in one transaction, and the
 * default itself can't be deleted, so an album keeps one.
 */
import { Refusal } from './refusal';
import type { RequestWork } from './requests';
import type { Service } from './service';

interface CategoryRow {
  id: number;
  album_id: number;
  name: string;
  is_default: number;
}

/** The folders of an album. Photos without one lie in the default one. */
export function categoryWork({ database, albums }: Service) {
  const find = database.prepare<[number], CategoryRow>('SELECT * FROM categories WHERE id = ?');
  function ownCategory(id: number, userId: number): CategoryRow {
    const category = find.get(Number(id));
    if (!category) throw new Refusal('分类不存在，请刷新后重试', 404);
    albums.own(category.album_id, userId);
    return category;
  }
  const isTaken = database.prepare('SELECT 1 FROM categories WHERE album_id = ? AND name = ? AND id <> ?');
  // The category's own id is left out of the search, so renaming 7 to the name it already has
  // passes. A new category has no id yet, and 0 excludes none.
  function newName(text: string, albumId: number, id = 0): string {
    const name = String(text ?? '').trim();
    if (!name) throw new Refusal('分类名称不能为空');
    if (isTaken.get(albumId, name, id)) throw new Refusal('已有同名分类');
    return name;
  }

  return {
    createAlbumCategory({ albumId, categoryName }, { userId }) {
      const { id } = albums.own(albumId, userId);
      database
        .prepare('INSERT INTO categories (album_id, name) VALUES (?, ?)')
        .run(id, newName(categoryName, id));
    },
    renameAlbumCategory({ categoryId, categoryName }, { userId }) {
      const { id, album_id } = ownCategory(categoryId, userId);
      database
        .prepare('UPDATE categories SET name = ? WHERE id = ?')
        .run(newName(categoryName, album_id, id), id);
    },
    setDefaultAlbumCategory({ id }, { userId }) {
      const category = ownCategory(id, userId);
      const albumId = category.album_id;
      // The order matters: photos without a category must get the old default's id while it still
      // has the mark. If the default goes from 1 to 2, they are written to 1 first; otherwise they
      // would jump to 2.
      database.transaction(() => {
        // They stay where they are seen now.
        database
          .prepare(
            `UPDATE records SET category_id = (SELECT id FROM categories WHERE album_id = @albumId AND is_default = 1)
             WHERE album_id = @albumId AND category_id IS NULL`,
          )
          .run({ albumId });
        database.prepare('UPDATE categories SET is_default = 0 WHERE album_id = ?').run(albumId);
        database.prepare('UPDATE categories SET is_default = 1 WHERE id = ?').run(category.id);
      })();
    },
    /** Its photos go to the default one. */
    deleteAlbumCategory({ categoryId }, { userId }) {
      const { id, is_default } = ownCategory(categoryId, userId);
      if (is_default) throw new Refusal('默认分类不可删除');
      database.prepare('DELETE FROM categories WHERE id = ?').run(id);
    },
  } satisfies Partial<RequestWork>;
}
