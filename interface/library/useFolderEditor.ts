import { reactive } from 'vue'
import type { LocalLibraryAdapter } from '@/material/localLibrary'
import type { FolderNode } from '@/material/types'
import { useUiStore } from '@/shared/ui'
import { errorText } from '@/shared/errors'
import { allFolders } from './folders'
import { useSaving } from './useSaving'

/** Creating, changing and deleting folders, from the side panel as well as from the dialogs that pick one. */
export function useFolderEditor(
  library: LocalLibraryAdapter,
  changed: { saved(parentId: string | null): void; removed(ids: Set<string>): void },
) {
  const ui = useUiStore()
  const editor = reactive({
    open: false,
    folder: undefined as FolderNode | undefined,
    parentId: null as string | null,
  })
  const saving = useSaving()

  function show(folder: FolderNode | undefined, parentId: string | null) {
    saving.reset()
    Object.assign(editor, { open: true, folder, parentId })
  }

  const save = (title: string, parentId: string | null) =>
    saving.run('Не удалось сохранить папку', async () => {
      const { folder } = editor
      if (folder) await library.edits.updateFolder(folder.id, title, parentId, folder)
      else await library.edits.createFolder(title, parentId)
      editor.open = false
      changed.saved(parentId)
    })

  async function remove(folder: FolderNode) {
    const agreed = await ui.askConfirm({
      title: 'Удалить папку?',
      message: `Папка «${folder.title}» и её подпапки будут удалены. Их учебные материалы появятся по фильтру «Без папки».`,
      okText: 'Удалить',
      cancelText: 'Отмена',
      variant: 'danger',
    })
    if (!agreed) return
    try {
      await library.edits.deleteFolder(folder.id)
      changed.removed(new Set([...allFolders([folder])].map(({ id }) => id)))
    } catch (error) {
      ui.showToast(errorText(error, 'Не удалось удалить папку'), 'error')
    }
  }

  return {
    editor,
    saving,
    create: (parent: FolderNode | null = null) => show(undefined, parent?.id ?? null),
    edit: (folder: FolderNode) => show(folder, folder.parentId),
    close: () => (editor.open = false),
    save,
    remove,
  }
}
