export { default as AlbumIcon } from '@mui/icons-material/GridViewOutlined';
export { default as AddToLibraryIcon } from '@mui/icons-material/LibraryAddOutlined';
export { default as LibraryIcon } from '@mui/icons-material/PhotoLibraryOutlined';
export { default as PlayIcon } from '@mui/icons-material/PlayCircleOutlined';
